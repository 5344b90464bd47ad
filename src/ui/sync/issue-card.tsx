import { Text, View } from "react-native";
import { syncFileTitle } from "@/domain/sync/file-titles";
import type { SyncIssue } from "@/domain/sync/metadata";
import { movedModelAddresses } from "@/domain/sync/models/moves";
import type { SyncAdoption } from "@/domain/sync/requests";
import { SyncAdoptionButtons } from "./adoption-buttons";
import { useSyncStyles } from "./styles";

interface SyncIssueCardProps {
  readonly issue: SyncIssue;
  readonly pending: boolean;
  readonly resolve: (side: SyncAdoption["side"]) => void;
}

export function SyncIssueCard({ issue, pending, resolve }: SyncIssueCardProps) {
  const styles = useSyncStyles();
  const { title, message, paths, reason, local, versions } = issue;
  const isDeletedRemotely =
    local !== null && versions.length > 0 && versions.every(({ item }) => item === null);
  return (
    <View style={styles.card}>
      <Text style={styles.title}>{title}</Text>
      <Text style={styles.text}>{message}</Text>
      {paths.length > 0 && (
        <Text selectable style={styles.muted}>{`涉及文件：${filesText(issue)}`}</Text>
      )}
      {movedModelAddresses(issue).map((address) => (
        <Text key={address} selectable style={styles.text}>
          {`远端的接口地址：${address}`}
        </Text>
      ))}
      {(reason === "conflict" || reason === "delete") && (
        <>
          {isDeletedRemotely && (
            <Text style={styles.muted}>
              远端版本已删除此项，采用远端会同步删除；采用本地会保留并上传。
            </Text>
          )}
          <SyncAdoptionButtons title={title} pending={pending} resolve={resolve} />
        </>
      )}
    </View>
  );
}

/** A deleted novel has tens of thousands, which would freeze the page and bury the buttons. */
const MAX_LISTED_PATHS = 50;

function filesText(issue: SyncIssue): string {
  const { paths } = issue;
  const titles = paths.slice(0, MAX_LISTED_PATHS).map((path) => syncFileTitle(issue, path));
  const listed = [...new Set(titles)].join("、");
  if (paths.length <= MAX_LISTED_PATHS) return listed;
  return `${listed} 等 ${paths.length.toLocaleString()} 个文件`;
}
