import { useState } from "react";
import { Text, View } from "react-native";
import { isMutatingCatalog } from "@/application/busy-flags";
import type { SkillKind } from "@/domain/catalog/kinds";
import type { MarketplaceLibraryType } from "@/domain/community/marketplace/content";
import type {
  MarketplaceInstallBucket,
  MarketplaceInstallPreview,
} from "@/domain/community/marketplace/install";
import { useAppStore } from "@/ui/app-store";
import { dotted, numbered, stageLabels } from "@/ui/community/labels";
import { ownSkillLibraries } from "@/ui/community/marketplace/own-libraries";
import { ListPage } from "@/ui/community/page";
import { PanelFrame } from "@/ui/community/panel";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { BucketCard } from "./bucket-card";
import { TargetFields } from "./target-fields";

interface MarketplaceInstallProps {
  readonly preview: MarketplaceInstallPreview;
  readonly onRefresh: (preview: MarketplaceInstallPreview) => void;
  readonly onClose: () => void;
}

type ChosenTypes = Partial<Record<SkillKind, MarketplaceLibraryType>>;

/** What a download will put on the device, and where. The choices outlast a fresh preview. */
export function MarketplaceInstall({ preview, onRefresh, onClose }: MarketplaceInstallProps) {
  const styles = useMarketplaceStyles();
  const toast = useAppToast();
  const actions = useAppStore((app) => app.marketplaceActions);
  const busy = useAppStore((app) => app.marketplacePending || isMutatingCatalog(app));
  const libraries = ownSkillLibraries(useAppStore((app) => app.catalogLibraries));
  const [targetId, setTargetId] = useState("");
  const [chosenTypes, setChosenTypes] = useState<ChosenTypes>({});
  const [showsEntries, setShowsEntries] = useState(false);
  const { ref, fingerprint, buckets } = preview;
  const isSkill = ref.contentType === "skill";
  const libraryTypesByKind = stillOffered(chosenTypes, buckets);

  const install = async () => {
    const target = libraries.find(({ id }) => id === targetId);
    if (isSkill && !target) return toast.showError("请选择可写的目标技能库。");
    const into = target && { targetLibraryId: target.id, expectedRevision: target.revision };
    const result = await actions.install({ ref, fingerprint, libraryTypesByKind, ...into });
    if (!result) return;
    if (result.alreadyInstalled) toast.showInfo("相同版本已安装，无需重复安装。");
    else if (!result.downloadCounted) toast.showWarning("已安装到本地，下载计数更新失败。");
    else toast.showSuccess("技能已安装，可在“我的技能库”中查看和使用。");
    onClose();
  };
  const refresh = async () => {
    const fresh = await actions.preview(ref);
    if (fresh) onRefresh(fresh);
  };

  const choices = isSkill ? (
    <TargetFields
      libraries={libraries}
      bucket={buckets[0]}
      targetId={targetId}
      busy={busy}
      onTarget={setTargetId}
    />
  ) : (
    buckets.map((bucket) => (
      <BucketCard
        key={bucket.kind}
        bucket={bucket}
        value={libraryTypesByKind[bucket.kind] ?? bucket.libraryType}
        busy={busy}
        onChange={(type) => setChosenTypes({ ...chosenTypes, [bucket.kind]: type })}
      />
    ))
  );

  return (
    <PanelFrame title="下载技能" busy={busy} onClose={onClose}>
      <ListPage
        data={showsEntries ? entryLines(buckets) : []}
        renderItem={({ item }) => <Text style={styles.muted}>{item}</Text>}
        ListHeaderComponent={
          <View style={styles.column}>
            <Text style={styles.title}>{dotted(preview.title, `v${preview.version}`)}</Text>
            <Text style={styles.muted}>{noticeOf(preview)}</Text>
            {!!preview.orderNotice && <Text style={styles.muted}>{preview.orderNotice}</Text>}
            {choices}
            <AppButton
              label={showsEntries ? "收起条目预览" : "查看条目预览"}
              tone="ghost"
              expanded={showsEntries}
              onPress={() => setShowsEntries(!showsEntries)}
            />
          </View>
        }
      />
      <View style={styles.pinnedActions}>
        <AppButton
          label="确认下载"
          loading={busy}
          disabled={preview.alreadyInstalled || (isSkill && targetId === "")}
          onPress={() => void install()}
        />
        <AppButton
          label="重新预览"
          tone="secondary"
          disabled={busy}
          onPress={() => void refresh()}
        />
      </View>
    </PanelFrame>
  );
}

/** A fresh preview may no longer offer a work type that was chosen for the one before. */
function stillOffered(chosen: ChosenTypes, buckets: readonly MarketplaceInstallBucket[]) {
  const offered: ChosenTypes = {};
  for (const { kind, availableLibraryTypes } of buckets) {
    const type = chosen[kind];
    if (type && availableLibraryTypes.includes(type)) offered[kind] = type;
  }
  return offered;
}

function entryLines(buckets: readonly MarketplaceInstallBucket[]): string[] {
  return buckets.flatMap(({ entries }) =>
    entries.map(({ title, stageId }, at) => numbered(at, dotted(title, stageLabels[stageId]))),
  );
}

function noticeOf({ alreadyInstalled, ref }: MarketplaceInstallPreview): string {
  if (alreadyInstalled) return "相同版本已安装。";
  return ref.contentType === "skill"
    ? "安装到所选技能库，保留现有条目。"
    : "新建本地技能库，保留已有内容和用户修改。";
}
