import { type JsonRecord, num, parsedJson, record, str } from "@/agent/transport/http/json-values";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import { argumentText, toolArguments } from "@/agent/transport/http/tool-arguments";
import { isRecord } from "@/domain/core/is-record";

interface Call {
  readonly key: string;
  readonly index: number;
  /** As the provider sent them; empty as long as it has not. */
  id: string;
  name: string;
}

/**
 * Sorts the fragments of tool calls into their calls. `index` should tell, but some providers leave
 * it out or always send 0, and some send no id.
 */
export class CompletionsToolCalls {
  private readonly calls: Call[] = [];
  private readonly latestByIndex = new Map<number, Call>();

  constructor(private readonly state: MobileStreamState) {}

  consume(fragment: JsonRecord): void {
    const invocation = record(fragment.function);
    const index = num(fragment.index);
    const id = str(fragment.id);
    const name = str(invocation.name);
    const text = argumentText(toolArguments(invocation.arguments));
    const call = this.continuedCall(index, id, name, text) ?? this.open(index, id, name);
    this.latestByIndex.set(index, call);
    call.id = id || call.id;
    call.name = name || call.name;
    this.state.tool(call.key, id, name, text);
  }

  private continuedCall(index: number, id: string, name: string, text: string): Call | undefined {
    const latest = this.latestByIndex.get(index);
    if (!latest || (id !== "" && id === latest.id)) return latest;
    const named = id !== "" && this.calls.find((call) => call.index === index && call.id === id);
    if (named) return named;
    if (name === "" || latest.name === "") return latest;
    if (id !== "") return undefined;
    // A name may be repeated in every fragment, but nothing follows complete arguments.
    const mayBeNew = name !== latest.name || text.startsWith("{");
    return mayBeNew && isRecord(parsedJson(this.state.received(latest.key))) ? undefined : latest;
  }

  private open(index: number, id: string, name: string): Call {
    const position = this.calls.length;
    const call = { key: `tool:${position}`, index, id, name };
    this.calls.push(call);
    this.state.tool(call.key, id || `call_${this.state.output.timestamp}_${position}`, name);
    return call;
  }
}
