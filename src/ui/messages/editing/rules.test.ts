/*
 * Checks when an open edit must close, when a prompt may be sent again and where the message menu
 * goes. The rules are called directly with plain objects, so nothing is rendered.
 */
import { expect, test } from "vitest";
import { reply } from "../../../../tests/support/agent/process-events";
import { messageMenuPosition } from "./menu-position";
import { canResend, type EditingContext, type EditState, isEditCurrent } from "./rules";

const PROMPT = reply({ role: "user", status: "complete", content: "原文" });

// Each row overrides part of a context in which the edit stays open. In the last two rows `busy`
// is forgiven because the step is submitting and the message is gone, so `rewritePending` alone
// decides.
test.each<[string, boolean, EditState["step"], Partial<EditingContext>]>([
  ["nothing changes", true, "editing", {}],
  ["another session is opened", false, "editing", { key: "other" }],
  ["the writing page is in view", false, "confirming", { active: false }],
  ["the store is busy", false, "editing", { busy: true }],
  ["the message has changed", false, "editing", { messages: [{ ...PROMPT, content: "别的" }] }],
  [
    "its rewrite may still fail",
    true,
    "submitting",
    { busy: true, rewritePending: true, messages: [] },
  ],
  ["its rewrite has taken effect", false, "submitting", { busy: true, messages: [] }],
])("when %s, an edit stays open: %s", (_, stays, step, changes) => {
  const target = { kind: "workspace", selection: null } as const;
  const request = {
    target,
    sessionId: "s",
    messageId: "m",
    originalContent: "原文",
    content: "原文",
  };
  const now = { key: "k", active: true, messages: [PROMPT], busy: false, rewritePending: false };
  expect(isEditCurrent({ key: "k", request, content: "新", step }, { ...now, ...changes })).toBe(
    stays,
  );
});

test("an emptied prompt is sent again only with its attachments", () => {
  expect([canResend(" ", false), canResend(" ", true)]).toEqual([false, true]);
});

// The first top is 100 + 44 + a gap of 8. For the bubble at 700, 752 would pass the lowest top,
// 800 − 20 − 8 − 54 = 718, so the menu goes above, at 700 − 54 − 8 = 638; its right edge stops at
// 360 − 16 = 344, hence left 144. The last bubble has no room on either side, so the top is held
// at 24 + 8 = 32.
test.each([
  ["below a bubble", { y: 100, height: 44, x: 100 }, { top: 152, left: 100 }],
  ["above a bubble near the bottom", { y: 700, height: 44, x: 300 }, { top: 638, left: 144 }],
  ["inside the safe area", { y: -200, height: 2000, x: -100 }, { top: 32, left: 16 }],
])("the menu opens %s", (_, bubble, position) => {
  const root = { x: 0, y: 0, width: 360, height: 800 };
  const insets = { top: 24, bottom: 20, left: 0, right: 0 };
  expect(
    messageMenuPosition({
      root,
      bubble: { ...bubble, width: 200 },
      insets,
      width: 200,
      height: 54,
    }),
  ).toEqual(position);
});
