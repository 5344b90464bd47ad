import { expect, test } from "vitest";
import type { EditedText } from "@/ui/editor/edited-text";
import { createEditorTools } from "./tools";

/** A text with the tools around it, on a page that is in view. */
function editing(content: string) {
  const held = { content, documentKey: "chapter", isBusy: false, isReadOnly: false, takes: true };
  const listeners = new Set<() => void>();
  const change = (changes: Partial<typeof held>) => {
    Object.assign(held, changes);
    for (const tell of listeners) tell();
  };
  const text: EditedText = {
    content: () => held.content,
    documentKey: () => held.documentKey,
    isBusy: () => held.isBusy,
    isReadOnly: () => held.isReadOnly,
    write: (written) => held.takes && change({ content: written }),
    subscribe(tell) {
      listeners.add(tell);
      return () => listeners.delete(tell);
    },
  };
  const tools = createEditorTools(text);
  const told: string[] = [];
  const tell = (message: string) => told.push(message);
  tools.enterPage({ active: true, selectMode: () => {}, showInfo: tell, showSuccess: tell });
  tools.follow();
  return { ...tools.operations, state: tools.store.getState, held, change, told };
}

test("two letters that come before a drawing are both kept", () => {
  const author = editing("夜");
  author.changeText("夜a");
  author.changeText("夜ab");
  expect(author.held.content).toBe("夜ab");
  author.undo();
  expect(author.held.content).toBe("夜");
});

test("a text or document from elsewhere begins without a history", () => {
  for (const elsewhere of [{ content: "智能体改过的夜" }, { documentKey: "another" }]) {
    const author = editing("夜");
    author.changeText("夜里");
    author.togglePanel("find");
    author.change(elsewhere);
    expect(author.state()).toMatchObject({ history: { undo: [] }, panel: null, query: "" });
  }
});

test("what is refused changes nothing, and is not remembered", () => {
  for (const refusal of [{ isReadOnly: true }, { isBusy: true }, { takes: false }]) {
    const author = editing("夜");
    author.change(refusal);
    const before = author.state();
    expect(author.changeText("夜里")).toBe(false);
    author.replaceAll();
    expect(author.held.content).toBe("夜");
    expect(author.state()).toEqual(before);
  }
});

test("a replacement that holds the query is not replaced again, and one that equals it steps on", () => {
  const author = editing("舟，舟");
  author.changeQuery("舟");
  author.changeReplacement("舟");
  author.replaceCurrent();
  expect(author.state()).toMatchObject({ index: 1, history: { undo: [] } });
  author.find(1);
  author.changeReplacement("林舟");
  author.replaceCurrent();
  author.replaceCurrent();
  expect(author.held.content).toBe("林舟，林舟");
  expect(author.state().selectionRequest).toEqual({ start: 1, end: 2 });
});

test("a search without a match says what is missing", () => {
  const author = editing("夜");
  author.find(1);
  author.replaceAll();
  author.changeQuery("雨");
  author.find(1);
  author.replaceCurrent();
  author.changeQuery("夜");
  author.changeReplacement("夜");
  author.replaceAll();
  expect(author.told).toEqual([
    "请输入要查找的文字",
    "请输入要替换的文字",
    "未找到匹配文字",
    "未找到可替换的文字",
    "查找文字与替换文字相同",
  ]);
});
