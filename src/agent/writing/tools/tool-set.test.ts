/*
 * Runs the tool sets of the three types of work through the `writingTools` helper, which collects
 * the intents and whatever is reported. The tests in the `describe.each` block repeat for each
 * type, with its number of tools and an address that its tools accept. The tables after it cover
 * questions that must be refused and the way in which material arguments become an intent.
 */
import { describe, expect, test } from "vitest";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import { createAgentResourceRuntimeId } from "@/domain/standalone/catalog";
import { writingTools } from "../../../../tests/support/agent/writing-tools";
import { sectionEditProposal } from "../../../../tests/support/works/proposals";

/**
 * The blanks around the first label show that labels are trimmed, and its missing description
 * shows the default.
 */
const OPTIONS = [
  { id: "yes", label: " 要 " },
  { id: "no", label: "不要", description: "留到下一卷" },
];
const QUESTION = { id: "reveal", question: "现在揭晓吗？", options: OPTIONS };

test("a run gets the tools that it names, in its order, and none outside a work", () => {
  const toolNames = ["edit", "list", "read"] as const;
  const names = (...setup: Parameters<typeof writingTools>) =>
    writingTools(...setup).tools.map(({ name }) => name);
  expect(names("long", { toolNames })).toEqual(toolNames);
  // `list` is dropped without an error, since a short work has no such tool.
  expect(names("short", { toolNames })).toEqual(["edit", "read"]);
  expect(names("short", { projectId: null })).toEqual([]);
});

// The number is the size of the whole set, and so also the number of reports when each tool is
// called once without arguments.
describe.each([
  ["short", 7, { kind: "plot_stage", id: "stage_plot" }],
  ["script", 7, { kind: "plot_stage", id: "stage_plot" }],
  ["long", 9, { id: "arc_1" }],
] as const)("in a %s work", (type, toolCount, address) => {
  test("every provider takes the schemas, and a call without arguments is refused", async () => {
    const { tools, call, intents, reported } = writingTools(type);
    assertProviderToolSchemas(tools);
    // The guard answers before any handler runs, which is why no intent is recorded below.
    for (const { name } of tools) expect(await call(name, {})).toContain(`未收到 ${name} 工具`);
    expect(intents).toEqual([]);
    expect(reported).toMatchObject(Array(toolCount).fill({ outcome: "empty-arguments" }));
  });

  test("an unknown property or value is named, with what to send instead", async () => {
    const text = await writingTools(type).call("read", { ...address, document: "text", path: "a" });
    expect(text).toMatch(/- document: must be equal to one of the allowed values: .*body/);
    expect(text).toContain("- path: is not a known property; leave it out");
  });

  test("a proposal is reported only when it is the one that the result names", async () => {
    const sound = writingTools(type);
    await sound.call("delete", address);
    expect(sound.reported).toMatchObject([{ id: "proposal_1" }]);
    // The executor hands over either no proposal or one that the result does not name. Both must
    // fail the call, and neither may be reported.
    for (const proposal of [null, sectionEditProposal({ revision: 2 })]) {
      const { call, reported } = writingTools(type, {
        executor: { consumeProposal: () => proposal },
      });
      expect(await call("delete", address)).toBe("failed: 待审提案回调与工具结果不一致。");
      expect(reported).toEqual([]);
    }
  });

  test("a failure that quotes a path does not reach the model", async () => {
    // The message holds a path on purpose; the model must get the general text in its place.
    const execute = () => Promise.reject(new Error("ENOENT /data/works/a/body.md"));
    const { call } = writingTools(type, { executor: { execute } });
    expect(await call("read", address)).toMatch(/^failed: 工具执行失败；/);
  });

  test("a question is asked under ids of its own, beside those of the model", async () => {
    const { call, reported } = writingTools(type);
    // The second question repeats the first one's option ids, which is allowed, and the third has
    // no options at all.
    const questions = [
      QUESTION,
      { ...QUESTION, id: "again" },
      { id: "name", question: "叫什么？" },
    ];
    expect(await call("ask_user_question", { questions })).toBe("用户取消了本次问题。");
    expect(reported[0]).toMatchObject({
      status: "pending",
      questions: [
        { publicId: "reveal", options: [{ publicId: "yes", label: "要", description: "" }, {}] },
        { publicId: "again" },
        { prompt: "叫什么？", multiSelect: false, options: [] },
      ],
    });
  });
});

// The first three are refused while the question is being built, the last by the parameter schema.
// Either way it happens before the host is asked, so nothing is reported.
test.each([
  [[QUESTION, QUESTION], "问题 id 不能重复。"],
  [[{ ...QUESTION, options: [OPTIONS[0], OPTIONS[0]] }], "选项 id 不能重复。"],
  [[{ ...QUESTION, question: "  " }], "question 不能为空。"],
  [[{ ...QUESTION, options: [OPTIONS[0]] }], "options: must not have fewer than 2 items"],
])("faulty questions are not shown (%#)", async (questions, text) => {
  const { call, reported } = writingTools("short");
  expect(await call("ask_user_question", { questions })).toContain(text);
  expect(reported).toEqual([]);
});

const RUNTIME_ID = createAgentResourceRuntimeId("material", "library_a", "entry_b");

// In order: a list drops its query but keeps cursor 0 and tolerates an unknown field; a search
// without a query sends an empty one; a name wins over the query; a valid id wins over the name
// and leaves the query null; and a bare prefix counts as a query.
test.each([
  [
    { mode: "list", query: "海", cursor: 0, extra: 1 },
    { query: null, runtimeId: null, cursor: 0 },
  ],
  [
    { mode: "search", material_kind: "plot" },
    { query: "", materialKind: "plot" },
  ],
  [
    { mode: "read", entry_name: "灯塔", query: "海" },
    { query: "灯塔", runtimeId: null },
  ],
  [
    { mode: "read", entry_id: RUNTIME_ID, entry_name: "灯塔" },
    { query: null, runtimeId: RUNTIME_ID },
  ],
  [
    { mode: "read", entry_id: "material:" },
    { query: "material:", runtimeId: null },
  ],
])("the material query %j asks for %j", async (args, intent) => {
  const { call, intents } = writingTools("long");
  await call("query_linked_material_entries", args);
  expect(intents).toMatchObject([intent]);
});
