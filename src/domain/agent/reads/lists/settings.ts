/*
 * Lists the items of a worldbuilding category and the characters of one type. A container that is
 * found gives a header, its entries sorted by order and a read hint. A failed lookup tells a leaf,
 * which can be read, from an id that is missing or belongs to another stage.
 */
import { LONG_CHARACTER_OVERVIEW_ID } from "@/domain/agent/entity-kinds";
import { byId } from "@/domain/core/lists/by-id";
import { findLongObject } from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { groupLines, itemText, listScopeHeader, nextReadLine, sortedThenById } from "./lines";
import { homeStage, leafScope, unlistedScope } from "./refusals";

export function worldbuildingScopeLines(
  index: LongWorkspaceIndex,
  scopeId: string,
): readonly string[] {
  const category = byId(index.worldbuilding).get(scopeId);
  if (!category) {
    throw findLongObject(index, "worldbuilding_item", scopeId)
      ? leafScope(scopeId, `read(id=${scopeId})`)
      : unlistedScope(scopeId, (kind) => homeStage(kind) === "worldbuilding");
  }
  const header = listScopeHeader("worldbuilding", category);
  // A text category has no items to list, so the hint reads the category itself instead of an
  // item.
  if (category.format === "text") {
    return [
      header,
      "共 0 项：该分类是整篇文本，没有结构化子条目。",
      nextReadLine(`read(id=${scopeId})`),
    ];
  }
  return [
    header,
    ...groupLines("项", sortedThenById(category.items, "order"), itemText),
    nextReadLine("read(id=<worlditem_id>)"),
  ];
}

export function characterScopeLines(index: LongWorkspaceIndex, scopeId: string): readonly string[] {
  const type = byId(index.characterTypes).get(scopeId);
  if (!type) {
    // unlistedScope takes this id for one of the stage's own kinds and would call it not found, so
    // it is answered first.
    if (scopeId === LONG_CHARACTER_OVERVIEW_ID) throw leafScope(scopeId, `read(id=${scopeId})`);
    throw byId(index.characters).has(scopeId)
      ? leafScope(scopeId, `read(id=${scopeId}, document=<人物文档>)`)
      : unlistedScope(scopeId, (kind) => homeStage(kind) === "character");
  }
  // The link is the character's group field, which holds the id of the type; for passerby in the
  // tests it finds two characters.
  const characters = index.characters.filter(({ group }) => group === scopeId);
  return [
    listScopeHeader("character", type),
    ...groupLines("人", sortedThenById(characters, "order"), ({ id, name, aliases }) =>
      itemText({ id, title: name }, [aliases.length > 0 && `别名：${aliases.join("、")}`]),
    ),
    nextReadLine("read(id=<人物 id>, document=<人物文档>)"),
  ];
}
