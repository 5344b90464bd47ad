import { useState } from "react";
import { Text, View } from "react-native";
import { safeParse } from "@/domain/core/schema";
import { type SyncConfig, syncConfigSchema } from "@/domain/sync/config";
import type { SyncSpace } from "@/domain/sync/remote-records";
import type { SyncRequest, SyncResponse } from "@/domain/sync/requests";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useSyncStyles } from "@/ui/sync/styles";
import { failureText, READABLE_STORAGE_NOTE } from "@/ui/sync/texts";
import { DEFAULT_CONNECTION_DRAFT, readJoinCode, withShownAddress } from "./draft";
import { ConnectionFields } from "./fields";
import { JoinCodeScanner } from "./scanner";
import { SpaceChooser } from "./space-chooser";

interface SyncConnectionFormProps {
  readonly current: SyncConfig | null;
  readonly pending: boolean;
  /** Fails with the text for the author. */
  readonly send: (request: SyncRequest) => Promise<SyncResponse>;
  readonly done: () => void;
}

/** Connects to the author's storage, then joins one of its spaces. */
export function SyncConnectionForm({ current, pending, send, done }: SyncConnectionFormProps) {
  const styles = useSyncStyles();
  const toast = useAppToast();
  const [draft, setDraft] = useState(
    current ? withShownAddress(current) : DEFAULT_CONNECTION_DRAFT,
  );
  /** From a connection that worked, so it is taken as it stands. */
  const [knownDirectory, setKnownDirectory] = useState(current?.directory);
  const [password, setPassword] = useState("");
  const [spaces, setSpaces] = useState<readonly SyncSpace[] | null>(null);
  const [scannedSpaceId, setScannedSpaceId] = useState<string | null>(null);
  const showFailure = (failure: unknown) => toast.showError(failureText(failure, "连接失败。"));

  const connect = async () => {
    // The form never edits the exclusions, and their save may have ended after it opened.
    const excludedKeys = current?.excludedKeys ?? [];
    // Phone keyboards add a blank after a word, which would name another folder.
    const isTyped = draft.directory !== knownDirectory;
    const directory = isTyped ? draft.directory.trim() : draft.directory;
    const config = safeParse(syncConfigSchema, { ...draft, directory, excludedKeys });
    if (!config.success) return toast.showError("请填写有效的 HTTPS 地址、账号和同步目录。");
    const response = await send({ operation: "connect", config: config.output, password });
    setPassword("");
    if (response.kind !== "spaces") return;
    if (scannedSpaceId === null) return setSpaces(response.spaces);
    const scanned = response.spaces.filter(({ id }) => id === scannedSpaceId);
    if (scanned.length > 0) setSpaces(scanned);
    else toast.showError("接入码中的同步空间不存在，请在电脑上重新生成。");
  };
  const join = async (spaceId: string | null) => {
    await send({ operation: "join", spaceId });
    toast.showSuccess("同步空间已连接。");
    done();
  };
  const takeJoinCode = (text: string) => {
    const scanned = readJoinCode(text);
    if (scanned === null) return toast.showError("这不是有效的 Quillmere 同步接入码。");
    setPassword("");
    setScannedSpaceId(scanned.spaceId);
    setKnownDirectory(scanned.directory);
    setDraft((latest) => ({ ...latest, ...scanned }));
    const checked = scanned.provider === "webdav" ? "服务器地址和账号" : "账号";
    toast.showSuccess(`配置已带入，请核对${checked}并填写应用密码。`);
  };

  if (spaces !== null) {
    return (
      <SpaceChooser
        spaces={spaces}
        canCreate={scannedSpaceId === null}
        pending={pending}
        onJoin={(spaceId) => void join(spaceId).catch(showFailure)}
        onBack={() => setSpaces(null)}
      />
    );
  }
  return (
    <View style={styles.card}>
      <Text role="heading" style={styles.title}>
        连接自己的网盘
      </Text>
      <Text style={styles.muted}>电脑和手机使用同一空间，每次由你发起同步。</Text>
      <Text style={styles.muted}>{READABLE_STORAGE_NOTE}</Text>
      <ConnectionFields
        draft={draft}
        password={password}
        hasSavedPassword={current !== null}
        onChange={(changes) => setDraft((latest) => ({ ...latest, ...changes }))}
        onChangePassword={setPassword}
      />
      <AppButton
        label="连接并继续"
        loading={pending}
        onPress={() => void connect().catch(showFailure)}
      />
      <JoinCodeScanner onCode={takeJoinCode} />
    </View>
  );
}
