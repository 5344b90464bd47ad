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

export function missingFrom(known: readonly ToolDeclaration[], tools: readonly ToolDeclaration[]) {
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

export function systemMessages(messages: readonly Message[]): SystemMessage[] {
  return messages.filter((message) => message.role === "system");
}

export function byName(tools: readonly ToolDeclaration[]): Map<string, ToolDeclaration> {
  return new Map(tools.map((tool) => [tool.name, tool]));
}
