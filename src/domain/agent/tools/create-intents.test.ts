/*
 * Tries the create schema on valid intents and on small changes to them that break one or two
 * rules. The fixtures build on each other by spreading, so a field changed in `fields`,
 * `bookCharacter` or `volume` also reaches the ones made from it.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { agentCreateIntentSchema } from "./create-intents";

const fields = { tool: "create", parentId: null, title: "林舟", summary: "新增" };
const bookCharacter = {
  ...fields,
  workspaceType: "short",
  provisionalId: "character_1",
  entity: "character",
  characterTypeId: null,
  afterId: null,
};
/**
 * A novel's character has its type as parent, so both fields hold the same id.
 */
const novelCharacter = {
  ...bookCharacter,
  workspaceType: "long",
  parentId: "chartype_1",
  characterTypeId: "chartype_1",
};
const volume = { ...fields, workspaceType: "long", provisionalId: "volume_1", entity: "volume" };
const chapter = {
  ...volume,
  provisionalId: "chapter_1",
  entity: "chapter",
  parentId: "volume_1",
  volumeId: "volume_1",
  primaryArcId: null,
};
const connection = {
  ...volume,
  provisionalId: "connection_1",
  entity: "connection",
  fromEventId: "event_1",
  toEventId: "event_2",
  connectionKind: "causes",
};
const beat = {
  ...volume,
  provisionalId: "beat_1",
  entity: "beat",
  parentId: "foreshadow_1",
  foreshadowId: "foreshadow_1",
  eventId: null,
  chapterId: "chapter_1",
  beatKind: "plant",
};
/**
 * Neither id matches the kind of object, yet it parses: the prefix and parent rules do not cover
 * `long_object`.
 */
const longObject = {
  ...volume,
  provisionalId: "anything_1",
  entity: "long_object",
  parentId: "anywhere_1",
  input: { kind: "volume", meta: {} },
  activeChapterId: null,
};

test.each([bookCharacter, novelCharacter, volume, chapter, connection, beat, longObject])(
  "creates a $entity in a $workspaceType work",
  (intent) => {
    expect(parse(agentCreateIntentSchema, intent)).toEqual(intent);
  },
);

const TYPE =
  "characterTypeId: Long-form characters require a character type; book characters do not.";
const PARENT = "parentId: Parent/relation mismatch.";
// A row lists its messages in the order they are reported. A book character given a type breaks
// two rules: it may have none, and its null parent no longer equals `chartype_1`. Moved to a novel
// without a type it breaks one, as parent and type are both null.
test.each<[readonly string[], object]>([
  [["provisionalId: Provisional id/entity mismatch."], { ...volume, provisionalId: "arc_1" }],
  [["entity: Create entity/workspace mismatch."], { ...volume, workspaceType: "short" }],
  [[TYPE, PARENT], { ...bookCharacter, characterTypeId: "chartype_1" }],
  [[TYPE], { ...bookCharacter, workspaceType: "long" }],
  [[PARENT], { ...chapter, parentId: "volume_2" }],
  [[PARENT], { ...volume, parentId: "volume_2" }],
  [["toEventId: An event cannot connect to itself."], { ...connection, toEventId: "event_1" }],
  [["A foreshadow beat needs an event or chapter."], { ...beat, chapterId: null }],
])("refuses: %s", (issues, intent) => {
  // The whole message is compared, so an extra issue fails the test too.
  expect(() => parse(agentCreateIntentSchema, intent)).toThrow(
    expect.objectContaining({ message: issues.join("\n") }),
  );
});

test("an object described in the novel's own words belongs to a novel", () => {
  expect(() => parse(agentCreateIntentSchema, { ...longObject, workspaceType: "short" })).toThrow(
    /^workspaceType/,
  );
});
