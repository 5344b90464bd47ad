import type { Message, SystemMessage, ToolDeclaration } from "./message";

export interface ToolStateChanges {
  readonly toolsAdded: readonly ToolDeclaration[];
  readonly toolsRemoved: readonly { readonly name: string }[];
}

/** The tools after all system messages. Within one message, removals come before additions. */
export function getCurrentTools(messages: readonly Message[]): ToolDeclaration[] {
  const tools = new Map<string, ToolDeclaration>();
  for (const { toolsRemoved = [], toolsAdded = [] } of systemMessages(messages)) {
    for (const { name } of toolsRemoved) tools.delete(name);
    for (const tool of toolsAdded) tools.set(tool.name, tool);
  }
  return [...tools.values()];
}

/** A changed tool is both removed and added. */
export function getToolStateChanges(
  previous: readonly ToolDeclaration[],
  current: readonly ToolDeclaration[],
): ToolStateChanges {
  return {
    toolsAdded: missingFrom(previous, current).map(toToolDeclaration),
    toolsRemoved: missingFrom(current, previous).map(({ name }) => ({ name })),
  };
}

function missingFrom(known: readonly ToolDeclaration[], tools: readonly ToolDeclaration[]) {
  const knownByName = byName(known);
  return tools.filter((tool) => {
    const namesake = knownByName.get(tool.name);
    return !namesake || !declarationsEqual(namesake, tool);
  });
}

/** Compares JSON texts, as a provider's prompt cache does: the order of keys matters. */
function declarationsEqual(a: ToolDeclaration, b: ToolDeclaration): boolean {
  return JSON.stringify(declaredFields(a)) === JSON.stringify(declaredFields(b));
}

/** Strips a tool definition down to plain data that shares nothing with its schema. */
export function toToolDeclaration(tool: ToolDeclaration): ToolDeclaration {
  return { ...declaredFields(tool), parameters: JSON.parse(JSON.stringify(tool.parameters)) };
}

function declaredFields(tool: ToolDeclaration): ToolDeclaration {
  const { name, description, parameters, constrainedSampling } = tool;
  return {
    name,
    description,
    parameters,
    ...(constrainedSampling !== undefined && { constrainedSampling }),
  };
}

/** Every tool that was ever added, in its latest form. */
export function getDeclaredTools(messages: readonly Message[]): ToolDeclaration[] {
  return [...byName(additions(messages)).values()];
}

export function hasToolRedefinitions(messages: readonly Message[]): boolean {
  const added = additions(messages);
  return missingFrom(added, added).length > 0;
}

function hasNonAdditiveToolChanges(messages: readonly Message[]): boolean {
  if (systemMessages(messages).some(({ toolsRemoved }) => toolsRemoved?.length)) return true;
  const added = additions(messages);
  return byName(added).size < added.length;
}

/** With `anchor`, later tools stay where they were added, as long as tools were only added. */
export function resolveTranscriptTools(
  messages: readonly Message[],
  anchor: boolean,
): { readonly requestTools: readonly ToolDeclaration[]; readonly anchorsAdditions: boolean } {
  const anchorsAdditions = anchor && !hasNonAdditiveToolChanges(messages);
  const requestTools = anchorsAdditions
    ? additions(messages.slice(0, 1))
    : getCurrentTools(messages);
  return { requestTools, anchorsAdditions };
}

function additions(messages: readonly Message[]): ToolDeclaration[] {
  return systemMessages(messages).flatMap(({ toolsAdded = [] }) => toolsAdded);
}

function systemMessages(messages: readonly Message[]): SystemMessage[] {
  return messages.filter((message) => message.role === "system");
}

function byName(tools: readonly ToolDeclaration[]): Map<string, ToolDeclaration> {
  return new Map(tools.map((tool) => [tool.name, tool]));
}
