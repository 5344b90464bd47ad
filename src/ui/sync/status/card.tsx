/*
 * Sums up one sync status as counts, obstacles and progress, and offers the buttons that act on
 * it. The lists come from syncPresentation, which the parts call with the same status, so counts,
 * labels and disabled states agree. Before the first sync is confirmed there is a single preview
 * or confirm button; afterwards there are buttons for each direction and for conflicts. Presses go
 * out through send, and the card changes when a new status or pending flag comes in.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { SyncDirection } from "@/domain/sync/requests";
import type { SyncStatus } from "@/domain/sync/status";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SyncAdoptionButtons } from "@/ui/sync/adoption-buttons";
import { useSyncStyles } from "@/ui/sync/styles";
import { localTime } from "@/ui/sync/texts";
import { adoptionRequest, type SendSyncRequest } from "@/ui/sync/use-requests";
import { firstSyncIssue, syncPresentation, syncsConversations } from "./presentation";
import { syncProgressPresentation } from "./progress";
import { SyncProgressPanel } from "./progress-panel";

interface SyncStatusCardProps {
  readonly status: SyncStatus;
  /**
   * Disables the sync and check buttons and hides the obstacles while a request runs. The notes on
   * deletions stay visible.
   */
  readonly pending: boolean;
  readonly send: SendSyncRequest;
}

/** Sums up the status, and holds the buttons that start a sync. */
export function SyncStatusCard(props: SyncStatusCardProps) {
  const { status, pending, send } = props;
  const styles = useSyncStyles();
  // Adoption keys and deletions bring up their notes only when there are some, so an ordinary
  // status shows neither.
  const { uploads, downloads, both, adoptionKeys, deletions, obstacles } = syncPresentation(status);
  return (
    <View style={styles.card}>
      <View style={styles.between}>
        <Text role="heading" style={styles.title}>
          同步状态
        </Text>
        <View aria-live="polite" style={styles.badge}>
          <Text style={styles.label}>{syncProgressPresentation(status, pending).badge}</Text>
        </View>
      </View>
      <View style={styles.summary}>
        <Count name="待上传" count={uploads.length} />
        <Count name="待下载" count={downloads.length} />
        {both.length > 0 && <Count name="两端修改" count={both.length} />}
      </View>
      {!pending && obstacles.length > 0 && <Text style={styles.text}>{obstacles.join("\n")}</Text>}
      <View style={styles.actions}>
        {status.firstSyncConfirmed ? <SyncButtons {...props} /> : <FirstSyncButton {...props} />}
        <AppButton
          label="检查远端更新"
          tone="ghost"
          disabled={pending}
          onPress={() => void send({ operation: "check" })}
        />
      </View>
      {adoptionKeys.length > 0 && (
        <Text style={styles.muted}>
          两端冲突之处采用所选端，其余修改都会保留；无法逐处合并时，采用所选端的完整版本。替换前的版本可在“历史与恢复”中找回。
        </Text>
      )}
      {deletions.length > 0 && <Text style={styles.text}>{deletions.join("\n")}</Text>}
      <SyncProgressPanel
        status={status}
        pending={pending}
        cancel={() => void send({ operation: "cancel" })}
      />
      <SyncRecords status={status} />
    </View>
  );
}

function Count({ name, count }: { readonly name: string; readonly count: number }) {
  const styles = useSyncStyles();
  return (
    <Text style={styles.muted}>
      {name} <Text style={styles.label}>{count}</Text> 项
    </Text>
  );
}

/**
 * Upload and download are always present and merely disabled, while merging and adopting appear
 * only when there is something to merge or adopt. The adoption buttons here settle the whole list
 * of keys with one choice of side; the changes panel sends one key at a time.
 */
function SyncButtons({ status, pending, send }: SyncStatusCardProps) {
  const { uploads, downloads, both, adoptionKeys } = syncPresentation(status);
  // The counts cover items, not conversations. With conversation sync on, a direction therefore
  // stays available at zero, or conversations alone could not be synced.
  const mayHaveMessages = syncsConversations(status);
  // Pressing upload sends direction "upload", so items waiting for download are left for another
  // run.
  const sync = (direction: SyncDirection) => void send({ operation: "sync", direction });
  return (
    <>
      <AppButton
        label={withCount("上传本机修改", uploads.length)}
        disabled={pending || (uploads.length === 0 && !mayHaveMessages)}
        onPress={() => sync("upload")}
      />
      <AppButton
        label={withCount("下载远端更新", downloads.length)}
        tone="secondary"
        disabled={pending || (downloads.length === 0 && !mayHaveMessages)}
        onPress={() => sync("download")}
      />
      {/* A one-way run never merges, and adopting a side gives up the other side's edits. */}
      {both.length > 0 && (
        <AppButton
          label={withCount("合并两端修改", both.length)}
          description="同时上传和下载；有冲突的内容会单独确认"
          tone="secondary"
          disabled={pending}
          onPress={() => sync("both")}
        />
      )}
      {adoptionKeys.length > 0 && (
        <SyncAdoptionButtons
          pending={pending}
          resolve={(side) => void send(adoptionRequest(side, adoptionKeys))}
        />
      )}
    </>
  );
}

function withCount(label: string, count: number): string {
  // Three uploads give "上传本机修改（3）"; zero leaves the bare label, which can still belong to an
  // enabled button.
  return count > 0 ? `${label}（${count}）` : label;
}

function FirstSyncButton({ status, pending, send }: SyncStatusCardProps) {
  const styles = useSyncStyles();
  // Makes one button do two steps. Without a first-sync issue in the status it sends confirmFirst
  // false, labelled as a preview; once the status carries that issue, the same button sends true
  // and starts the sync.
  const confirmFirst = firstSyncIssue(status) !== undefined;
  // Looks for model configs among the uploads, so the note about plain-text keys appears before
  // the preview as well as before the confirmation.
  const sendsKeys = syncPresentation(status).uploads.some(({ kind }) => kind === "model-config");
  return (
    <>
      {sendsKeys && <Text style={styles.text}>{KEYS_NOTE}</Text>}
      <AppButton
        label={confirmFirst ? "确认并开始首次同步" : "预览首次同步"}
        disabled={pending}
        onPress={() => void send({ operation: "sync", confirmFirst })}
      />
    </>
  );
}

const KEYS_NOTE =
  "自定义模型的 API Key 会一并上传，以明文保存在网盘里。不想上传时，请先在“同步范围”中关闭该模型。";

function SyncRecords({ status }: { readonly status: SyncStatus }) {
  const styles = useSyncStyles();
  // Starts closed, and is lost when the card unmounts, as it can on the initialize tab.
  const [open, setOpen] = useState(false);
  const { lastSuccessAt, lastCheckedAt, firstSyncConfirmed } = status;
  // Shown only while there is no lastSuccessAt. Having confirmed the first sync does not imply a
  // full success, so the two cases get different wording.
  const noSuccess = firstSyncConfirmed
    ? "尚无全部成功记录，未完成项可单独处理"
    : "尚未完成首次同步";
  // Ends without a full stop because the sentence about what a check covers is appended to it
  // below.
  const lastCheck = lastCheckedAt ? `远端检查：${localTime(lastCheckedAt)}` : "尚未检查远端";
  return (
    <View style={styles.section}>
      <AppButton
        label="同步记录与设备接收情况"
        tone="ghost"
        icon={open ? "chevron-up" : "chevron-down"}
        expanded={open}
        onPress={() => setOpen(!open)}
      />
      {open && (
        <>
          <Text style={styles.muted}>
            {lastSuccessAt ? `上次操作成功：${localTime(lastSuccessAt)}` : noSuccess}
          </Text>
          {firstSyncConfirmed && (
            <Text style={styles.muted}>{syncPresentation(status).receipt}</Text>
          )}
          <Text style={styles.muted}>
            {`${lastCheck}。仅核对已上传的数据，另一端未上传的编辑不可见。`}
          </Text>
        </>
      )}
    </View>
  );
}
