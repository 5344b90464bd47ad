import { expect, test } from "vitest";
import { readDocumentBytes } from "./document-bytes";

const fileOf = (size: number) => ({ size, bytes: async () => Uint8Array.of(1) });

test("a file is read up to the limit, which a refusal names", async () => {
  expect(await readDocumentBytes(fileOf(5_242_880))).toEqual(Uint8Array.of(1));
  await expect(readDocumentBytes(fileOf(5_242_881))).rejects.toThrow("文件超过 5 MB");
  await expect(readDocumentBytes(fileOf(26_214_401), 26_214_400)).rejects.toThrow("文件超过 25 MB");
});
