import type {
  AssistantMessage,
  AssistantMessageDiagnostic,
  DiagnosticError,
} from "@/agent/transport/messages/message";

export function appendAssistantMessageDiagnostic(
  message: AssistantMessage,
  diagnostic: AssistantMessageDiagnostic,
): void {
  message.diagnostics = [...(message.diagnostics ?? []), diagnostic];
}

export function createAssistantMessageDiagnostic(
  type: string,
  thrown: unknown,
  details?: unknown,
): AssistantMessageDiagnostic {
  return { type, timestamp: Date.now(), error: extractDiagnosticError(thrown), details };
}

export function extractDiagnosticError(thrown: unknown): DiagnosticError {
  const message = formatThrownValue(thrown);
  if (!(thrown instanceof Error)) return { name: "ThrownValue", message };
  const { name, stack } = thrown;
  const code = "code" in thrown ? thrown.code : undefined;
  return {
    ...(name !== "" && { name }),
    message,
    ...(stack !== undefined && { stack }),
    ...((typeof code === "string" || typeof code === "number") && { code }),
  };
}

function formatThrownValue(thrown: unknown): string {
  return thrown instanceof Error ? thrown.message || thrown.name : String(thrown);
}
