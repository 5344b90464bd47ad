import type { ServerResponse } from "node:http";
import { type Answer, type Call, Refusal } from "./routes";

/** Answers in place of the service. `carryOut` does what was asked, and gives the true answer. */
export type Interceptor = (carryOut: () => Promise<Answer>, call: Call) => Answer | Promise<Answer>;

export interface HeldAnswer {
  /** Resolves when the request has been carried out. */
  readonly arrived: Promise<void>;
  release(): void;
}

const hangUp = (response: ServerResponse) => response.destroy();

/** What a test tells the service to do wrong. */
export class Faults {
  /** While set, every connection is dropped before its request is carried out. */
  offline = false;
  private readonly waiting: { method: string; path: RegExp; interceptor: Interceptor }[] = [];

  /** The next request with this method whose path ends in `path`, or matches it. */
  next(method: string, path: string | RegExp) {
    const pattern = typeof path === "string" ? new RegExp(`${path}$`) : path;
    const intercept = (interceptor: Interceptor) =>
      void this.waiting.push({ method, path: pattern, interceptor });
    return {
      intercept,
      /** Is not carried out. */
      refuse: (status: number, code?: string) => intercept(() => new Refusal(status, code).answer),
      /** Is not carried out, and gets this text with a 200. */
      answerWith: (text: string) =>
        intercept(() => (response) => response.write(text, () => response.end())),
      /** Is carried out, but the connection breaks before the answer. */
      cutOff: () => intercept((carryOut) => carryOut().then(() => hangUp)),
      /** Is carried out, but the connection breaks within the answer. */
      cutOffMidway: () =>
        intercept(async (carryOut) => {
          await carryOut();
          return (response) => response.write('{"data":{"id', () => hangUp(response));
        }),
      /** Is carried out at once, and answered when it is released. */
      hold(): HeldAnswer {
        const arrived = signal();
        const released = signal();
        intercept(async (carryOut) => {
          const answer = await carryOut();
          arrived.fire();
          await released.fired;
          return answer;
        });
        return { arrived: arrived.fired, release: released.fire };
      },
    };
  }

  apply(call: Call, carryOut: () => Promise<Answer>): Answer | Promise<Answer> {
    if (this.offline) return hangUp;
    const at = this.waiting.findIndex(
      ({ method, path }) => method === call.method && path.test(call.path),
    );
    const [fault] = at === -1 ? [] : this.waiting.splice(at, 1);
    return fault ? fault.interceptor(carryOut, call) : carryOut();
  }
}

function signal() {
  let fire = () => {};
  const fired = new Promise<void>((resolve) => {
    fire = resolve;
  });
  return { fired, fire };
}
