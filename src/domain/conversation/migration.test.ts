/*
 * Runs one small chat through the migration in each of the four stored versions, both alone and
 * inside an append intent, and compares it with the current form. Further tests cover the session
 * id that an old chat receives and the errors for data that fits no version.
 */
import { expect, test } from "vitest";
import { SchemaValidationError } from "@/domain/core/schema";
import { migrateStoredAppendIntent } from "./append-intent";
import { migrateStoredConversation } from "./migration";

const NOW = "2026-12-17T16:00:31.123Z";

/**
 * The colon and the slash in the id may not appear in a derived session id, so the expected one
 * ends in "msg_1_a".
 */
const prompt = {
  id: "msg:1/a",
  runId: "run-1",
  role: "user",
  content: "续写第一章",
  status: "complete",
  createdAt: "2026-12-17T15:00:00.000Z",
};
const reply = {
  id: "run-1:assistant",
  runId: "run-1",
  role: "assistant",
  content: "雨停了。",
  status: "error",
  createdAt: "2026-12-17T15:00:01.000Z",
  appendedAt: "2026-12-17T15:01:00.000Z",
  modelConfigId: "model-1",
  error: { code: "network", message: "网络中断。" },
};
/**
 * Version 3 messages can already hold these two fields, and the migration must keep their values.
 */
const withProposals = { ...reply, proposalIds: ["proposal_a"], contextTokens: 10 };

const current = {
  schemaVersion: 4,
  activeSessionId: "session_legacy_msg_1_a",
  activeSessionCreatedAt: prompt.createdAt,
  selectedModelId: "model-1",
  messages: [
    { ...prompt, proposalIds: [] },
    { ...reply, proposalIds: [] },
  ],
  history: [],
  updatedAt: NOW,
};

/**
 * The key is the version. The reply in the history of version 4 has no proposalIds, which shows
 * that a current file may lack them too.
 */
const stored = {
  1: { schemaVersion: 1, messages: [prompt, reply], updatedAt: NOW },
  2: { schemaVersion: 2, selectedModelId: "model-1", messages: [prompt, reply], updatedAt: NOW },
  3: {
    schemaVersion: 3,
    selectedModelId: "model-1",
    messages: [prompt, withProposals],
    updatedAt: NOW,
  },
  4: {
    ...current,
    agentTeamMode: "team",
    history: [{ id: "s0", selectedModelId: "", messages: [reply], createdAt: NOW, updatedAt: NOW }],
  },
};

/**
 * Version 1 stored no model, so it opens with the empty id, which means none. Messages without
 * proposalIds open with an empty list.
 */
const opened = {
  1: { ...current, selectedModelId: "" },
  2: current,
  3: { ...current, messages: [{ ...prompt, proposalIds: [] }, withProposals] },
  4: {
    ...stored[4],
    history: [{ ...stored[4].history[0], messages: [{ ...reply, proposalIds: [] }] }],
  },
};

test.each([1, 2, 3, 4] as const)("a chat of version %i opens with all it had", (version) => {
  expect(migrateStoredConversation(stored[version])).toEqual(opened[version]);

  // The intent carries the same version number as the conversation in it, and both must come out
  // as 4.
  const intent = { operationId: "o", messageId: reply.id, document: "# 雨夜\n", createdAt: NOW };
  const left = { ...intent, schemaVersion: version, conversation: stored[version] };
  expect(migrateStoredAppendIntent(left)).toEqual({
    ...intent,
    schemaVersion: 4,
    conversation: opened[version],
  });
});

// Without messages, the time of the last update names the session: hyphens stay, colons and the
// dot become underscores. The dragon emoji is two code units, so it and the character before it
// give three underscores. An id of 600 characters is cut to 480.
test.each([
  [[], "session_legacy_2026-12-17T16_00_31_123Z"],
  [[{ ...prompt, id: "龙🐉" }], "session_legacy____"],
  [[{ ...prompt, id: "a".repeat(600) }], `session_legacy_${"a".repeat(480)}`],
])("the session of an old chat is named after its beginning", (messages, id) => {
  expect(migrateStoredConversation({ ...stored[1], messages }).activeSessionId).toBe(id);
});

test("what fits no version is refused with what the oldest form says", () => {
  // This claims version 2 but has a message with the newer fields, so neither the second nor the
  // third version accepts it.
  const mixed = { ...stored[2], messages: [withProposals] };
  expect(() => migrateStoredConversation(mixed)).toThrow(SchemaValidationError);
  expect(() => migrateStoredConversation(null)).toThrow(SchemaValidationError);
  // The error lists the two fields that version 1 lacks here, one on each line.
  expect(() => migrateStoredConversation({ schemaVersion: 1 })).toThrow(
    /^messages: .*\nupdatedAt: /,
  );
  const intent = { operationId: "o", messageId: "m", document: "", createdAt: NOW };
  // An intent of version 4 may not hold a conversation of version 3: the two are not migrated
  // separately.
  expect(() =>
    migrateStoredAppendIntent({ ...intent, schemaVersion: 4, conversation: stored[3] }),
  ).toThrow(SchemaValidationError);
});
