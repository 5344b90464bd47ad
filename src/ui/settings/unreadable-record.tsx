/*
 * Offers a fresh start when a stored record can't be read. An effect asks the store about the
 * record, and only a positive answer brings up the message with its action.
 */
import { useEffect, useState } from "react";
import { failureMessage } from "@/application/outcome";
import type { ReplaceableRecord } from "@/domain/workspace/replaceable-records";
import { useAppStore } from "@/ui/app-store";
import { DamagedRecord } from "@/ui/kit/damaged-record";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

interface UnreadableRecordProps {
  readonly record: ReplaceableRecord;
  /** Loads the new, empty record. */
  readonly onSetAside: () => void;
}

/**
 * Typed by the kind of record, so that a new kind doesn't compile until it has a text here.
 */
const MESSAGES: Readonly<Record<ReplaceableRecord, string>> = {
  rootText:
    "首页文稿的文件无法读取，作品和资料不受影响。可以先重新加载；仍然不行时，可以保留原文件，从空白文稿开始。",
  teams: "智能体团队的配置文件已损坏，作品不受影响。可以保留原文件，从默认团队重新开始。",
  analysis: "短篇拆书的资料文件已损坏，作品不受影响。可以保留原文件，重新开始拆书。",
  usage: "用量记录文件已损坏，其他内容不受影响。可以保留原文件，重新开始统计。",
  sync: "双端同步的记录文件无法读取，作品不受影响。可以保留原文件，然后重新同步；如果设置已丢失，请重新连接同步空间。",
};

/** For a screen whose record failed to load. It shows nothing while a retry may still help. */
export function UnreadableRecord({ record, onSetAside }: UnreadableRecordProps) {
  const { showError } = useAppToast();
  const isRecordUnreadable = useAppStore((app) => app.isRecordUnreadable);
  const setRecordAside = useAppStore((app) => app.setRecordAside);
  const [isUnreadable, setIsUnreadable] = useState(false);
  useEffect(() => {
    // Belongs to this run of the effect. If the record changes or the component unmounts first, a
    // late answer is dropped instead of being taken for the new record.
    let isCurrent = true;
    void isRecordUnreadable(record).then((found) => isCurrent && setIsUnreadable(found));
    return () => {
      isCurrent = false;
    };
  }, [isRecordUnreadable, record]);

  if (!isUnreadable) return null;
  const setAside = async () => {
    const outcome = await setRecordAside(record);
    // The message stays after a failure, so the action can be tried again. onSetAside must wait
    // for "done", since it loads the record that takes the old one's place.
    if (outcome.status !== "done") return showError(failureMessage(outcome, "未能保留原文件。"));
    setIsUnreadable(false);
    onSetAside();
  };
  return (
    <DamagedRecord message={MESSAGES[record]} action="保留原文件，重新开始" onSetAside={setAside} />
  );
}
