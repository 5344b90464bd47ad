/*
 * Shows a block of layout cards for each entry of `SETTINGS`. The current layout is read from the
 * snapshot and a press is sent as a mutation, so a new choice appears only with the next snapshot.
 */
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import { StructureIntro } from "@/ui/structure/intro";
import { StructurePage } from "@/ui/structure/page";
import { LongFeatureSetting } from "./feature-setting";
import type { OnMutation } from "./use-long-structure";

interface WorkspaceLongFeaturePanelProps {
  readonly snapshot: LongStructureSnapshot;
  readonly pending: boolean;
  readonly onMutation: OnMutation;
}

/**
 * `setting` is both the key read from `featureSettings` and the one named in the mutation, so the
 * two can't drift apart. The label also starts the success text: the last entry reports
 * "剧情设计条目样式已更新。".
 */
const SETTINGS = [
  {
    setting: "worldbuildingItemLayout",
    label: "世界观条目样式",
    description: "列表型世界观分类中的概览与条目如何排列。",
  },
  {
    setting: "characterAndContinuityItemLayout",
    label: "人物与连续性条目样式",
    description: "人物集合与连续性账本文件使用同一种排列方式。",
  },
  {
    setting: "plotItemLayout",
    label: "剧情设计条目样式",
    description: "全书故事线、剧情点与章卡集合的排列方式。",
  },
] as const;

/** Edits the layout settings stored with the novel, which wide-screen editors use. */
export function WorkspaceLongFeaturePanel({
  snapshot,
  pending,
  onMutation,
}: WorkspaceLongFeaturePanelProps) {
  return (
    <StructurePage>
      <StructureIntro
        title="功能配置"
        description="保存与 Quillmere Web 相同的三类长篇条目布局；移动端目录始终保留可访问入口。"
      />
      {SETTINGS.map(({ setting, label, description }) => (
        <LongFeatureSetting
          key={setting}
          label={label}
          description={description}
          setting={setting}
          value={snapshot.featureSettings[setting]}
          pending={pending}
          onChange={(layout) =>
            void onMutation({ type: "update-feature-setting", setting, layout }, `${label}已更新。`)
          }
        />
      ))}
    </StructurePage>
  );
}
