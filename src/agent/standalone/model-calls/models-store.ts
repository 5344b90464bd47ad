import type { Abortable } from "@/agent/standalone/models/credential-store";
import { throwIfAborted } from "@/agent/transport/http/abort";

/** Keeps copies, so callers never share an object with it. */
export class InMemoryModelsStore<Value = unknown> {
  private readonly values = new Map<string, Value>();

  async read(key: string, { signal }: Abortable = {}): Promise<Value | undefined> {
    throwIfAborted(signal);
    return structuredClone(this.values.get(key));
  }

  async write(key: string, value: Value, { signal }: Abortable = {}): Promise<void> {
    throwIfAborted(signal);
    this.values.set(key, structuredClone(value));
  }

  async delete(key: string, { signal }: Abortable = {}): Promise<void> {
    throwIfAborted(signal);
    this.values.delete(key);
  }
}
