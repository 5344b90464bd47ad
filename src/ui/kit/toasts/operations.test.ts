import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AppToast, createToasts } from "./operations";

let shown: AppToast | null;
beforeEach(() => {
  vi.useFakeTimers();
  shown = null;
});
afterEach(() => vi.useRealTimers());

test("the last toast stays its full time, and blank texts change nothing", () => {
  const { operations } = createToasts((toast) => {
    shown = toast;
  });
  operations.showError("\n 保存失败。 ");
  expect(shown).toEqual({ id: 1, text: "保存失败。", tone: "error" });

  vi.advanceTimersByTime(1500);
  operations.showError("保存失败。");
  expect(shown).toMatchObject({ id: 2 });

  vi.advanceTimersByTime(1500);
  operations.showInfo(" \n ");
  expect(shown).toMatchObject({ id: 2 });
  vi.advanceTimersByTime(500);
  expect(shown).toBeNull();
});

test("a text that takes longer to read stays longer", () => {
  const { operations } = createToasts((toast) => {
    shown = toast;
  });
  operations.showError(
    "附件和这条消息加起来超出了模型的上下文，请移除一些附件，或换一个上下文更长的模型后重试。",
  );
  vi.advanceTimersByTime(5000);
  expect(shown).not.toBeNull();
  vi.advanceTimersByTime(1000);
  expect(shown).toBeNull();
});

test("no timer fires after the provider is unmounted", () => {
  const { operations, cancel } = createToasts((toast) => {
    shown = toast;
  });
  operations.showSuccess("已保存。");
  cancel();
  vi.runAllTimers();
  expect(shown).toMatchObject({ text: "已保存。" });
});
