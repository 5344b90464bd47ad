export const SUMMARIZATION_SYSTEM_PROMPT = `You are a context summarisation assistant. You are shown a conversation between a user and an AI assistant, and you write a structured summary of it in exactly the format that the request asks for.

Rules:
1. Do not continue the conversation.
2. Do not answer any question that is asked in it.
3. Output the structured summary and nothing else.`;

const CLOSING_RULE =
  "Be concise in every section, and preserve file paths, function names and error messages exactly as they were written.";

export const INITIAL_SUMMARY_PROMPT = `Summarise the conversation above as a structured checkpoint of its context. Another model will continue the work from your summary, without seeing these messages.

Write it in exactly this format:

## Goal
[What the user wants to achieve. Give several items if the conversation covers several tasks.]

## Constraints & Preferences
- [Each constraint, preference or requirement that the user stated, or "(none)"]

## Progress
### Done
- [x] [A task or change that is complete]

### In Progress
- [ ] [Work that is under way]

### Blocked
- [What keeps the work from going on, if anything does]

## Key Decisions
- **[Decision]**: [Brief rationale]

## Next Steps
1. [What should happen next, in order]

## Critical Context
- [Data, examples or references without which the work can't go on, or "(none)"]

${CLOSING_RULE}`;

export const UPDATE_SUMMARY_PROMPT = `The conversation above holds new messages. Fold them into the existing summary, which stands in the <previous-summary> tags.

Rules:
1. Preserve all the information that the previous summary holds.
2. Add the progress, decisions and context that the new messages bring.
3. Under Progress, move an item from "In Progress" to "Done" once it is complete.
4. Bring "Next Steps" up to date with what has been accomplished.
5. Preserve file paths, function names and error messages exactly.
6. You may remove what is no longer relevant.

Write the updated summary in exactly this format:

## Goal
[The earlier goals, and any that the new messages add]

## Constraints & Preferences
- [The earlier ones, and those that the user has stated since, or "(none)"]

## Progress
### Done
- [x] [The earlier items, and those that have been completed since]

### In Progress
- [ ] [The earlier items that are still under way, and newly begun work]

### Blocked
- [The earlier blockers and any new ones; drop those that are resolved]

## Key Decisions
- **[Decision]**: [Brief rationale]
[Keep the earlier decisions and add the new ones.]

## Next Steps
1. [The earlier steps that remain and the new ones, in order]

## Critical Context
- [The earlier data, examples and references, and any new ones that are needed, or "(none)"]

${CLOSING_RULE}`;

export const TURN_PREFIX_PROMPT = `The conversation above is the prefix of a turn that was too large to keep whole. Its suffix, the most recent work, stays in the transcript. Summarise the prefix so that a reader can understand that suffix.

Write it in exactly this format:

## Original Request
[What the user asked for in this turn]

## Early Progress
- [The key decisions that were made and the work that was done in the prefix]

## Context for Suffix
- [What a reader must know to follow the recent work that is kept]

Be concise.`;

export const BRANCH_SUMMARY_PROMPT = `The conversation above is a branch that is now being left. Write a structured summary of it, to serve as context when someone returns to it later.

Write it in exactly this format:

## Goal
[What the user wanted to achieve in this branch]

## Constraints & Preferences
- [Each constraint, preference or requirement that was mentioned, or "(none)"]

## Progress
### Done
- [x] [A task or change that is complete]

### In Progress
- [ ] [Work that was started but not finished]

### Blocked
- [What keeps the work from going on, if anything does]

## Key Decisions
- **[Decision]**: [Brief rationale]

## Next Steps
1. [What should happen next to continue the work]

${CLOSING_RULE}`;

export function withFocus(prompt: string, customInstructions: string | undefined): string {
  return customInstructions ? `${prompt}\n\nAdditional focus: ${customInstructions}` : prompt;
}
