import type { Model } from "../../../preview/official-service/completions";

/** A model for the stand-in's free catalog or site. It answers with its name. */
export function offeredModel(id: string, listed: object = {}): Model {
  return { id, label: `模型${id}`, listed, reply: () => ({ text: `我是${id}。` }) };
}
