/*
 * Shows the state of a sync: a preview until the first one is confirmed, and after that the
 * waiting changes grouped by direction. Cards for unfinished problems follow in both cases. The
 * lists come from syncPresentation, and a choice between two sides travels up through `resolve`
 * together with the item's key.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { SyncIssue } from "@/domain/sync/metadata";
import type { SyncAdoption } from "@/domain/sync/requests";
import type { SyncStatus } from "@/domain/sync/status";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SyncAdoptionButtons } from "./adoption-buttons";
import { SyncIssueCard } from "./issue-card";
import { pendingDeletionNote } from "./issue-texts";
import { firstSyncIssue, syncPresentation } from "./status/presentation";
import { useSyncStyles } from "./styles";

interface SyncChangesPanelProps {
  readonly status: SyncStatus;
  readonly pending: boolean;
  /**
   * The key says which item is settled; the child buttons know just the side, so each caller below
   * adds the key.
   */
  readonly resolve: (key: string, side: SyncAdoption["side"]) => void;
}

/** What the next sync would move, and what the last one left unfinished. */
export function SyncChangesPanel(props: SyncChangesPanelProps) {
  const { status, pending, resolve } = props;
  return (
    <>
      {status.firstSyncConfirmed ? (
        <PendingChanges {...props} />
      ) : (
        <FirstSyncPreview issue={firstSyncIssue(status)} />
      )}
      {syncPresentation(status).problems.map((issue) => (
        <SyncIssueCard
          key={issue.token || issue.key}
          issue={issue}
          items={status.items}
          pending={pending}
          resolve={(side) => resolve(issue.key, side)}
        />
      ))}
    </>
  );
}

function PendingChanges({ status, pending, resolve }: SyncChangesPanelProps) {
  const styles = useSyncStyles();
  const { uploads, downloads, both, problems } = syncPresentation(status);
  // Problems count here although their cards are drawn by the parent. Otherwise the text saying
  // that nothing is waiting could appear right above them.
  if ([uploads, downloads, both, problems].every((list) => list.length === 0)) {
    return <Text style={styles.muted}>没有待同步的变化。已同步内容可在“同步范围”中查看。</Text>;
  }
  // An item with a problem already has its own card with a way to resolve it. With a and b changed
  // on both sides and a problem on b, the group below lists just a, so b is not offered twice.
  const problemKeys = new Set(problems.map(({ key }) => key));
  // Groups left empty are dropped, including the third one when all its items have problems, so no
  // heading stands without entries.
  const cards = [
    { heading: "本机修改 · 待上传到远端", items: uploads },
    { heading: "远端更新 · 待下载到本机", items: downloads },
    {
      heading: "两端都有修改 · 选择采用的版本",
      items: both.filter(({ key }) => !problemKeys.has(key)),
    },
  ].filter(({ items }) => items.length > 0);
  return cards.map(({ heading, items }) => (
    <View key={heading} style={styles.card}>
      <Text style={styles.title}>{heading}</Text>
      {items.map((item) => {
        // The choice of a side appears when both flags are set. An item changed on one side has
        // nothing to decide.
        const { key, title, dirty, remoteDirty } = item;
        const note = pendingDeletionNote(item);
        return (
          <View key={key} style={styles.actions}>
            <Text style={styles.text}>{title}</Text>
            {note !== null && <Text style={styles.muted}>{note}</Text>}
            {dirty && remoteDirty && (
              <SyncAdoptionButtons
                title={title}
                pending={pending}
                resolve={(side) => resolve(key, side)}
              />
            )}
          </View>
        );
      })}
    </View>
  ));
}

/**
 * Without an issue a general explanation is shown, with no list to expand. With one, its message
 * replaces that text and its paths can be unfolded.
 */
function FirstSyncPreview({ issue }: { readonly issue: SyncIssue | undefined }) {
  const styles = useSyncStyles();
  // Starts folded, since the list has one line for each path and may be long.
  const [expanded, setExpanded] = useState(false);
  return (
    <View style={styles.card}>
      <Text style={styles.title}>首次同步预览</Text>
      <Text style={styles.text}>
        {issue?.message ?? "首次对齐本机与远端，之后只显示待上传和待下载的变化。"}
      </Text>
      {issue && (
        <>
          <Text style={styles.muted}>
            点击上方“确认并开始首次同步”才会传输。同一作品按身份合并，两端冲突会单独确认。
          </Text>
          <AppButton
            label={expanded ? "收起完整清单" : `查看全部 ${issue.paths.length} 项`}
            tone="ghost"
            expanded={expanded}
            onPress={() => setExpanded(!expanded)}
          />
          {expanded && issue.paths.length > 0 && (
            <Text style={styles.text}>{issue.paths.join("\n")}</Text>
          )}
        </>
      )}
    </View>
  );
}
