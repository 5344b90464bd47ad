import { IMAGES_UNSUPPORTED } from "@/agent/transport/http/failure-texts";
import type { Message } from "@/agent/transport/messages/message";
import {
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { StreamFunction } from "@/agent/transport/stream/model-api";

const IMAGE_NOTE = "[这里有一张图片，当前模型看不到。]";

/**
 * Leaves out the images of earlier messages where the model can't see them, so that a chat goes on
 * with another model. Of a model that no catalog knows, only its server's refusal tells.
 */
export function withoutUnseenImages(send: StreamFunction): StreamFunction {
  let isRefused = false;
  return (model, context, options) => {
    const messages = withoutEarlierImages(context.messages);
    const sendTexts = () => send(model, { ...context, messages }, options);
    if (isRefused || !model.input.includes("image")) return sendTexts();
    if (messages === context.messages) return send(model, context, options);

    const stream = createAssistantMessageEventStream();
    let hasStarted = false;
    const forward = async (source: AssistantMessageEventStream): Promise<void> => {
      for await (const event of source) {
        if (!isRefused && event.type === "error" && refusesImages(event.error)) {
          isRefused = true;
          return forward(sendTexts());
        }
        // A refusal can come inside a stream that has begun.
        if (event.type !== "start" || !hasStarted) stream.push(event);
        hasStarted = true;
      }
      stream.end();
    };
    void forward(send(model, context, options));
    return stream;
  };
}

function refusesImages({ errorMessage = "" }: { readonly errorMessage?: string }): boolean {
  return errorMessage.includes(IMAGES_UNSUPPORTED);
}

/** The same list when there are none. What the newest prompt shows is never left out. */
function withoutEarlierImages(messages: readonly Message[]): readonly Message[] {
  const prompt = messages.findLastIndex(({ role }) => role === "user");
  let isChanged = false;
  const texts = messages.map((message, at): Message => {
    if (at === prompt || message.role !== "user" || typeof message.content === "string") {
      return message;
    }
    if (!message.content.some(({ type }) => type === "image")) return message;
    isChanged = true;
    const parts = message.content.map((part) => (part.type === "text" ? part.text : IMAGE_NOTE));
    return { ...message, content: parts.join("\n\n") };
  });
  return isChanged ? texts : messages;
}
