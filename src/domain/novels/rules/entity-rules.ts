import { validateUniqueValues } from "@/domain/core/lists/distinct";
import type { ReportIssue } from "@/domain/core/schema";
import {
  LONG_BOOK_LINE_FILE_ID,
  LONG_CHARACTER_OVERVIEW_FILE_ID,
  LONG_CHARACTER_OVERVIEW_PATH,
} from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { validateIds, validateOrder, validateOrderWithin } from "./list-rules";

/** The rules on worldbuilding, character types, characters and their files. */
export function validateIndexEntities(index: LongWorkspaceIndex, addIssue: ReportIssue): void {
  validateFixedFiles(index, addIssue);
  validateWorldbuilding(index, addIssue);
  validateCharacters(index, addIssue);
}

function validateFixedFiles(
  { bookLine, characterOverview }: LongWorkspaceIndex,
  addIssue: ReportIssue,
): void {
  if (bookLine.id !== LONG_BOOK_LINE_FILE_ID) {
    addIssue(["bookLine", "id"], `Book-line file id must be ${LONG_BOOK_LINE_FILE_ID}.`);
  }
  if (characterOverview && characterOverview.id !== LONG_CHARACTER_OVERVIEW_FILE_ID) {
    addIssue(
      ["characterOverview", "id"],
      `Character overview file id must be ${LONG_CHARACTER_OVERVIEW_FILE_ID}.`,
    );
  }
  if (characterOverview && characterOverview.path !== LONG_CHARACTER_OVERVIEW_PATH) {
    addIssue(
      ["characterOverview", "path"],
      `Character overview file path must be ${LONG_CHARACTER_OVERVIEW_PATH}.`,
    );
  }
}

function validateWorldbuilding({ worldbuilding }: LongWorkspaceIndex, addIssue: ReportIssue): void {
  const place = ["worldbuilding"];
  validateIds(worldbuilding, place, "worldbuilding category id", addIssue);
  validateOrder(worldbuilding, "order", place, "Worldbuilding category", addIssue);

  const items = worldbuilding.flatMap((category, c) =>
    category.format === "list" ? category.items.map(({ id }) => ({ id, c })) : [],
  );
  validateUniqueValues(
    items.map(({ id }) => id),
    (i) => ["worldbuilding", items[i]?.c ?? 0, "items"],
    "worldbuilding item id",
    addIssue,
  );
  worldbuilding.forEach((category, c) => {
    if (category.format !== "list") return;
    validateOrder(category.items, "order", [...place, c, "items"], "Worldbuilding item", addIssue);
  });
}

function validateCharacters(
  { characterTypes, characters, characterFiles }: LongWorkspaceIndex,
  addIssue: ReportIssue,
): void {
  validateIds(characterTypes, ["characterTypes"], "character type id", addIssue);
  validateOrder(characterTypes, "order", ["characterTypes"], "Character type", addIssue);

  const typeIds = new Set<string>(characterTypes.map(({ id }) => id));
  characters.forEach(({ group }, i) => {
    if (!typeIds.has(group)) {
      addIssue(
        ["characters", i, "group"],
        "Character group must reference an existing character type.",
      );
    }
  });
  validateIds(characters, ["characters"], "character id", addIssue);
  validateOrderWithin(characters, "group", "order", ["characters"], "Character group", addIssue);

  const characterIds = new Set(characters.map(({ id }) => id));
  const owners = characterFiles.map(({ characterId }) => characterId);
  const placeOfOwner = (i: number) => ["characterFiles", i, "characterId"];
  validateUniqueValues(owners, placeOfOwner, "character file index", addIssue);
  owners.forEach((id, i) => {
    if (!characterIds.has(id)) {
      addIssue(placeOfOwner(i), "Character file index must reference an existing character.");
    }
  });
  const withFiles = new Set(owners);
  for (const id of characterIds) {
    if (!withFiles.has(id)) {
      addIssue(["characterFiles"], `Missing file index for character ${id}.`);
    }
  }
}
