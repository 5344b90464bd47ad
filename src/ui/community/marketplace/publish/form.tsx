import { useState } from "react";
import { Text, View } from "react-native";
import type {
  MarketplaceContentDetail,
  MarketplaceContentType,
} from "@/domain/community/marketplace/content";
import {
  type MarketplacePublishInput,
  publishedContentDraft,
  rebasedDraft,
  validatePublishDraft,
} from "@/domain/community/marketplace/publish-draft";
import { toAppError } from "@/domain/core/app-error";
import { useAppStore } from "@/ui/app-store";
import { useKeptState } from "@/ui/community/kept-state";
import { contentLabels, isLabelKey, labelOptions } from "@/ui/community/labels";
import { contentKey } from "@/ui/community/marketplace/content-key";
import { ScrollPage } from "@/ui/community/page";
import { PanelFrame } from "@/ui/community/panel";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { useReadAgain } from "@/ui/community/use-read-again";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormSelect } from "@/ui/kit/forms/select";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { MarketplacePublishFields } from "./fields";
import { MarketplacePublishPreview } from "./preview";
import { localSources } from "./sources";

interface PublishFormProps {
  /** The publication that gets a new version. */
  readonly editing: MarketplaceContentDetail | null;
  readonly onDone: () => void;
  readonly onCancel: () => void;
}

interface FormState {
  readonly contentType: MarketplaceContentType;
  /** The key of a local source; empty for none. */
  readonly source: string;
  readonly draft: MarketplacePublishInput | null;
  /** The draft before the author changed it. */
  readonly read: MarketplacePublishInput | null;
}

export function MarketplacePublishForm({ editing, onDone, onCancel }: PublishFormProps) {
  const styles = useMarketplaceStyles();
  const { showError, showSuccess } = useAppToast();
  const actions = useAppStore((app) => app.marketplaceActions);
  const pending = useAppStore((app) => app.marketplacePending);
  const catalog = useAppStore((app) => app.catalogLibraries);
  const [form, setForm, forgetForm, isKept] = useKeptState<FormState>(
    `publish:${editing ? contentKey(editing) : "new"}`,
    () => {
      const published = editing && publishedContentDraft(editing);
      const type = editing?.contentType ?? "skill";
      return { contentType: type, source: "", draft: published, read: published };
    },
  );
  const { contentType, source, draft, read } = form;
  const dropForm = useDropForm();
  const [validated, setValidated] = useState<MarketplacePublishInput | null>(null);
  const sources = localSources(catalog, contentType);
  const members = editing?.contentType === "group" ? editing.items : [];
  const groupNames = new Map(members.map((member) => [contentKey(member), member.title]));

  const readSource = async (key: string) => {
    if (editing) {
      const detail = await actions.detail(editing, true);
      return detail && publishedContentDraft(detail);
    }
    const chosen = sources.find((one) => one.key === key);
    return chosen ? actions.source(chosen.selection) : null;
  };
  const { isOutdated, retry } = useReadAgain(isKept && draft !== null, pending, async () => {
    const now = await readSource(source);
    // What was deleted here meanwhile can still be shared as it was.
    if (!now) return !editing && sources.every(({ key }) => key !== source);
    setForm((latest) =>
      latest.draft && latest.read
        ? { ...latest, draft: rebasedDraft(latest.draft, latest.read, now), read: now }
        : latest,
    );
    return true;
  });

  // Choosing again what is already chosen must not drop the edited draft.
  const chooseType = (type: string) => {
    if (type === contentType || !isLabelKey(contentLabels, type)) return;
    setForm({ contentType: type, source: "", draft: null, read: null });
  };
  const chooseSource = async (key: string) => {
    if (key === source && draft) return;
    setForm({ contentType, source: key, draft: null, read: null });
    const chosen = await readSource(key);
    if (chosen) setForm({ contentType, source: key, draft: chosen, read: chosen });
  };
  const preview = () => {
    if (!draft) return;
    try {
      setValidated(validatePublishDraft(draft));
    } catch (failure) {
      showError(toAppError(failure).message);
    }
  };
  const submit = async (content: MarketplacePublishInput) => {
    if (!(await actions.publish(content, editing?.id))) return;
    showSuccess("内容已提交审核。");
    setValidated(null);
    forgetForm();
    onDone();
  };
  const cancel = () =>
    dropForm(draft !== read, () => {
      forgetForm();
      onCancel();
    });

  return (
    <>
      <ScrollPage>
        <Text role="heading" style={styles.title}>
          {editing ? "编辑发布内容" : "分享本地写作技能"}
        </Text>
        <Text style={styles.muted}>
          新建和修改均提交公开审核。发布表单的修改只用于分享，不会改变本地技能。
        </Text>
        <FormSelect
          title="发布内容类型"
          accessibilityLabel="发布内容类型"
          options={labelOptions(contentLabels)}
          value={contentType}
          disabled={pending || editing !== null}
          onChange={chooseType}
        />
        {!editing && (
          <FormSelect
            title="选择本地分享内容"
            accessibilityLabel="选择本地分享内容"
            options={[
              { value: "", label: "请选择本地内容" },
              ...sources.map(({ key, label }) => ({ value: key, label })),
            ]}
            value={source}
            disabled={pending}
            onChange={(key) => void chooseSource(key)}
          />
        )}
        {!editing && sources.length === 0 && (
          <Text style={styles.muted}>暂无可分享的内容。请先在“我的技能库”中创建技能。</Text>
        )}
        {draft && (
          <MarketplacePublishFields
            draft={draft}
            groupNames={groupNames}
            pending={pending}
            onChange={(changed) => setForm({ ...form, draft: changed })}
          />
        )}
        <View style={styles.row}>
          <AppButton
            label={retry ? "重新读取最新内容" : "预览发布内容"}
            disabled={pending || !draft || (isOutdated && !retry)}
            style={styles.fill}
            onPress={retry ?? preview}
          />
          {editing && (
            <AppButton label="取消编辑" tone="secondary" disabled={pending} onPress={cancel} />
          )}
        </View>
      </ScrollPage>
      {validated && (
        <PanelFrame title="确认分享内容" busy={pending} onClose={() => setValidated(null)}>
          <MarketplacePublishPreview draft={validated} groupNames={groupNames} />
          <View style={styles.pinnedActions}>
            <AppButton
              label={editing ? "保存并重新审核" : "提交审核"}
              loading={pending}
              onPress={() => void submit(validated)}
            />
            <AppButton
              label="返回修改"
              tone="secondary"
              disabled={pending}
              onPress={() => setValidated(null)}
            />
          </View>
        </PanelFrame>
      )}
    </>
  );
}
