import { useState } from "react";
import { Text, View } from "react-native";
import {
  AGENT_TEAM_MARKETPLACE_OVERVIEW_MAX_LENGTH,
  type AgentTeamMarketplaceSummary,
} from "@/domain/community/plaza/records";
import {
  agentTeamCustomModelCount,
  agentTeamMemberCount,
} from "@/domain/community/plaza/shared-team";
import {
  AGENT_TEAM_PROFILE_NAME_MAX_LENGTH,
  type AgentTeamProfile,
  teamMembers,
} from "@/domain/teams/profile";
import { useAppStore } from "@/ui/app-store";
import { TextField } from "@/ui/community/field";
import { useKeptState } from "@/ui/community/kept-state";
import { dotted } from "@/ui/community/labels";
import { ScrollPage } from "@/ui/community/page";
import { useReadAgain } from "@/ui/community/use-read-again";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormSelect } from "@/ui/kit/forms/select";
import type { FormSelectOption } from "@/ui/kit/forms/select-list";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { teamTypeLabels } from "@/ui/teams/settings/card";
import { TEAM_NOW_SHOWN } from "./labels";
import { TeamPlazaMemberList } from "./member-list";
import { useTeamPlazaStyles } from "./styles";

interface PublishFormProps {
  /** The publication that gets a new version. */
  readonly editing: AgentTeamMarketplaceSummary | null;
  readonly onDone: () => void;
  readonly onCancel: () => void;
}

const CHOOSE_TEAM = "选择要发布的本地团队";

export function TeamPlazaPublishForm({ editing, onDone, onCancel }: PublishFormProps) {
  const styles = useTeamPlazaStyles();
  const { showSuccess, showWarning } = useAppToast();
  const catalog = useAppStore((app) => app.agentTeamCatalog);
  const pending = useAppStore((app) => app.agentTeamPlazaPending);
  const actions = useAppStore((app) => app.agentTeamPlazaActions);
  const teams = catalog?.teams ?? [];
  const [form, setForm, forgetForm, isKept] = useKeptState<FormState>(
    `publish:${editing?.id ?? "new"}`,
    () => initialForm(editing, teams),
  );
  const team = teams.find(({ id }) => id === form.teamId);
  const [published, setPublished] = useState(editing);
  const { isOutdated, retry } = useReadAgain(isKept && editing !== null, pending, async () => {
    const newest = editing && (await actions.detail(editing.id, true));
    if (newest) setPublished(newest);
    return newest !== null;
  });
  const { title = published?.title ?? "", overview = published?.overview ?? "" } = form;
  const dropForm = useDropForm();

  const chooseTeam = (teamId: string) => {
    const followsTeam = title.trim() === "" || title === team?.name;
    const name = teams.find(({ id }) => id === teamId)?.name ?? "";
    setForm({ ...form, teamId, ...(followsTeam && { title: name }) });
  };
  const submit = async () => {
    if (!team) return showWarning("请先选择要发布的本地团队。");
    if (agentTeamMemberCount(team.settings) === 0) {
      return showWarning("该团队还没有子智能体，添加成员后再发布。");
    }
    if (title.trim() === "") return showWarning("请填写广场名称。");
    const input = { teamId: team.id, title: title.trim(), overview: overview.trim() };
    const result = await actions.publish(input, editing?.id);
    if (!result) return;
    if (editing) showSuccess("新版本已提交，团队重新进入待审核。");
    else if (!result.enabled) {
      showWarning("团队已上传，但自动开启广场展示失败。请在“我的发布”中开启，无需重复上传。");
    } else if (result.status === "published") showSuccess(TEAM_NOW_SHOWN);
    else showSuccess("团队已提交审核并开启展示，审核通过后会在广场显示。");
    forgetForm();
    onDone();
  };
  const cancel = () =>
    dropForm(form.title !== undefined || form.overview !== undefined, () => {
      forgetForm();
      onCancel();
    });

  return (
    <ScrollPage>
      <Text role="heading" style={styles.title}>
        {editing ? `更新团队「${editing.title}」` : "发布团队"}
      </Text>
      <Text style={styles.muted}>
        选择一个本地智能体团队，连同主智能体配置和全部子智能体整体发布。新发布默认开启广场展示，审核通过后显示。
      </Text>
      <View style={styles.field}>
        <FieldLabel>本地团队</FieldLabel>
        <FormSelect
          title={CHOOSE_TEAM}
          accessibilityLabel="本地团队"
          options={[
            { value: "", label: catalog ? CHOOSE_TEAM : "正在读取本地团队…" },
            ...teams.map(teamOption),
          ]}
          value={team?.id ?? ""}
          disabled={pending || !catalog}
          onChange={chooseTeam}
        />
      </View>
      <TextField
        label="广场名称"
        maxLength={AGENT_TEAM_PROFILE_NAME_MAX_LENGTH}
        editable={!pending}
        value={title}
        onChangeText={(typed) => setForm({ ...form, title: typed })}
      />
      <TextField
        label="团队简介"
        hint={`${overview.length} / ${AGENT_TEAM_MARKETPLACE_OVERVIEW_MAX_LENGTH}`}
        placeholder="说明团队适合的写作场景、成员分工和使用方法"
        multiline
        maxLength={AGENT_TEAM_MARKETPLACE_OVERVIEW_MAX_LENGTH}
        editable={!pending}
        style={styles.multiline}
        value={overview}
        onChangeText={(typed) => setForm({ ...form, overview: typed })}
      />
      <View style={styles.field}>
        <FieldLabel>将发布的成员</FieldLabel>
        {team ? (
          <MemberPreview team={team} />
        ) : (
          <Text style={styles.muted}>选择本地团队后会在这里列出全部子智能体。</Text>
        )}
      </View>
      <View style={styles.row}>
        {editing && (
          <AppButton
            label="取消更新"
            tone="secondary"
            disabled={pending}
            style={styles.grow}
            onPress={cancel}
          />
        )}
        <AppButton
          label={retry ? "重新读取最新内容" : editing ? "提交新版本" : "提交审核"}
          loading={pending}
          disabled={isOutdated && !retry}
          style={styles.grow}
          onPress={retry ?? (() => void submit())}
        />
      </View>
    </ScrollPage>
  );
}

/** The texts are there once they were typed. */
interface FormState {
  readonly teamId: string;
  readonly title?: string;
  readonly overview?: string;
}

function initialForm(editing: PublishFormProps["editing"], teams: readonly AgentTeamProfile[]) {
  const namesake = teams.find(
    ({ workspaceType, name }) => workspaceType === editing?.workspaceType && name === editing.title,
  );
  return { teamId: namesake?.id ?? "" };
}

function teamOption({ id, name, workspaceType, settings }: AgentTeamProfile): FormSelectOption {
  const count = agentTeamMemberCount(settings);
  const members = count > 0 ? `${count} 名成员` : "暂无成员，添加后才能发布";
  return { value: id, label: name, description: dotted(teamTypeLabels[workspaceType], members) };
}

function MemberPreview({ team }: { readonly team: AgentTeamProfile }) {
  const styles = useTeamPlazaStyles();
  const members = teamMembers(team);
  const customModels = agentTeamCustomModelCount(team.settings);
  if (members.length === 0) {
    return <Text style={styles.muted}>该团队还没有子智能体，添加成员后才能发布。</Text>;
  }
  return (
    <>
      {customModels > 0 && (
        <Text style={styles.notice}>
          {`${customModels} 处单独配置的模型会改为跟随主智能体：模型配置只保存在本机，其他用户无法使用。`}
        </Text>
      )}
      <TeamPlazaMemberList members={members} />
    </>
  );
}
