import { Text, View } from "react-native";
import { asksForSide, type SyncIssue } from "@/domain/sync/metadata";
import { movedModelAddresses } from "@/domain/sync/models/moves";
import type { SyncAdoption } from "@/domain/sync/requests";
import type { SyncStatus } from "@/domain/sync/status";
import { SyncAdoptionButtons } from "./adoption-buttons";
import { deletionNote, issueSubject } from "./issue-texts";
import { useSyncStyles } from "./styles";

interface SyncIssueCardProps {
  readonly issue: SyncIssue;
  readonly items: SyncStatus["items"];
  readonly pending: boolean;
  readonly resolve: (side: SyncAdoption["side"]) => void;
}

export function SyncIssueCard({ issue, items, pending, resolve }: SyncIssueCardProps) {
  const styles = useSyncStyles();
  const { title, message } = issue;
  const subject = issueSubject(issue, items);
  const note = deletionNote(issue);
  return (
    <View style={styles.card}>
      <Text style={styles.title}>{title}</Text>
      <Text style={styles.text}>{message}</Text>
      {subject !== null && (
        <Text selectable style={styles.muted}>
          {subject}
        </Text>
      )}
      {movedModelAddresses(issue).map((address) => (
        <Text key={address} selectable style={styles.text}>
          {`远端的接口地址：${address}`}
        </Text>
      ))}
      {asksForSide(issue) && (
        <>
          {note !== null && <Text style={styles.muted}>{note}</Text>}
          <SyncAdoptionButtons title={title} pending={pending} resolve={resolve} />
        </>
      )}
    </View>
  );
}
