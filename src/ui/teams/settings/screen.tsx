/*
 * The settings screen for agent teams, with the catalog's teams, the built-in managers, and
 * buttons to create a team or install a package. Catalog and pending flag come from the app store,
 * and changes leave through the commands of useTeamCommands. What lies over the list is one
 * overlay value that names its target by id or domain. OpenOverlay looks a team up in the current
 * catalog at each render, so an open panel follows every change of the store.
 */
import { useEffect, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import { isTeamOperationPending } from "@/application/busy-flags";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { AgentTeamCatalogSnapshot } from "@/domain/teams/catalog";
import type { AgentTeamProfile } from "@/domain/teams/profile";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SettingsScreen } from "@/ui/settings/screen";
import { UnreadableRecord } from "@/ui/settings/unreadable-record";
import { BuiltinTeamList, MANAGER_TITLES } from "./builtin-list";
import { TeamCard, teamTypeLabels } from "./card";
import { AgentTeamEditor } from "./editor";
import { TeamHeading } from "./heading";
import { LibraryManagerSettingsPanel } from "./manager-panel";
import { TeamPanel } from "./panel";
import { TeamQuickDialog } from "./quick-dialog";
import { useTeamStyles } from "./styles";
import { usePanelScroll } from "./use-panel-scroll";
import { type TeamCommands, useTeamCommands } from "./use-team-commands";

/**
 * One value instead of several flags, so two overlays can't be open together. It holds an id and
 * not the team itself, which would go stale after a rename.
 */
type Overlay =
  | { readonly kind: "create" }
  | { readonly kind: "actions" | "team"; readonly teamId: string }
  | { readonly kind: "manager"; readonly domain: CatalogDomain };

export function AgentTeamScreen() {
  const styles = useTeamStyles();
  // Null while there is no catalog to show. Creating is then disabled and a button to load again
  // takes the place of the cards, joined by the notice about an unreadable record once nothing is
  // pending.
  const catalog = useAppStore((app) => app.agentTeamCatalog);
  // A single flag for the whole screen, so one running operation makes all the cards and buttons
  // busy. savingTeamId marks the card that it belongs to.
  const pending = useAppStore(isTeamOperationPending);
  const loadAgentTeams = useAppStore((app) => app.loadAgentTeams);
  const commands = useTeamCommands();
  const [overlay, setOverlay] = useState<Overlay | null>(null);
  // void discards the result of the call, because React would take a returned value for the
  // effect's cleanup function.
  useEffect(() => void loadAgentTeams(), [loadAgentTeams]);

  return (
    <SettingsScreen title="智能体团队" backLabel="返回工作区" parent="/">
      <ScrollView contentContainerStyle={styles.page}>
        <View style={styles.field}>
          <Text role="heading" style={styles.intro}>
            让擅长的人，协作写好故事
          </Text>
          <Text style={styles.text}>
            直接打开团队开关即可启用。同一创作类型只启用一支团队，开启其他团队会自动切换。
          </Text>
        </View>
        <View style={styles.row}>
          <AppButton
            label="新建团队"
            icon="plus"
            disabled={catalog === null}
            busy={pending}
            style={styles.half}
            onPress={() => setOverlay({ kind: "create" })}
          />
          <AppButton
            label="安装团队包"
            icon="archive"
            tone="secondary"
            busy={pending}
            style={styles.half}
            onPress={() => void commands.install()}
          />
        </View>
        <View style={styles.section}>
          <TeamHeading title="创作团队">
            {catalog && <Text style={styles.text}>{`${catalog.teams.length} 支团队`}</Text>}
          </TeamHeading>
          {catalog?.teams.map((team) => (
            <TeamCard
              key={team.id}
              team={team}
              enabled={isEnabled(catalog, team)}
              busy={pending}
              saving={commands.savingTeamId === team.id}
              actionsOpen={overlay?.kind === "actions" && overlay.teamId === team.id}
              onOpen={() => setOverlay({ kind: "team", teamId: team.id })}
              onActions={() => setOverlay({ kind: "actions", teamId: team.id })}
              onEnable={(enabled) =>
                void commands.commit({ type: "enable", teamId: team.id, enabled })
              }
            />
          ))}
          {catalog === null && !pending && (
            <UnreadableRecord record="teams" onSetAside={() => void loadAgentTeams()} />
          )}
          {catalog === null && (
            <AppButton
              label={pending ? "正在加载团队" : "重新加载团队"}
              tone="secondary"
              loading={pending}
              loadingPlacement="leading"
              onPress={() => void loadAgentTeams()}
            />
          )}
        </View>
        <BuiltinTeamList
          busy={pending}
          onConfigure={(domain) => setOverlay({ kind: "manager", domain })}
        />
      </ScrollView>
      {overlay && (
        <OpenOverlay
          overlay={overlay}
          catalog={catalog}
          pending={pending}
          commands={commands}
          onClose={() => setOverlay(null)}
        />
      )}
    </SettingsScreen>
  );
}

interface OpenOverlayProps {
  readonly overlay: Overlay;
  readonly catalog: AgentTeamCatalogSnapshot | null;
  readonly pending: boolean;
  readonly commands: TeamCommands;
  readonly onClose: () => void;
}

/**
 * The order of the branches matters. A manager's panel needs no catalog and so comes before the
 * null check, while creating needs a catalog but no team. After these two, the remaining kinds all
 * have a teamId.
 */
function OpenOverlay({ overlay, catalog, pending, commands, onClose }: OpenOverlayProps) {
  const styles = useTeamStyles();
  // Called ahead of the early returns, since React needs the same hooks at every render, although
  // just the team panel uses the result. The panel's scroll view and the editor's onViewChange
  // must come from the same call to work together.
  const { scrollProps, onViewChange } = usePanelScroll();
  const { commit, exportTeam } = commands;
  if (overlay.kind === "manager") {
    return (
      <TeamPanel title={MANAGER_TITLES[overlay.domain]} onClose={onClose}>
        <LibraryManagerSettingsPanel domain={overlay.domain} inTeamSettings />
      </TeamPanel>
    );
  }
  // The overlay stays set in the screen's state, so it shows again as soon as a catalog is there.
  if (catalog === null) return null;
  // One team has to remain: with two teams either can be deleted, with one the dialog disables the
  // button and says why.
  const canDelete = catalog.teams.length > 1;
  // Shared by both uses of the dialog. Spread without a team, as in the next line, it makes the
  // dialog create one.
  const dialog = { canDelete, pending, commit, onExport: exportTeam, onClose };
  if (overlay.kind === "create") return <TeamQuickDialog {...dialog} />;

  const team = catalog.teams.find(({ id }) => id === overlay.teamId);
  // A deleted team can be gone from the catalog before onClose has cleared the overlay, so a
  // missing one shows nothing.
  if (!team) return null;
  // The key, here and on the panel below, remounts the content for another team, so that a step or
  // a typed name isn't carried over from the one before.
  if (overlay.kind === "actions") return <TeamQuickDialog key={team.id} team={team} {...dialog} />;
  return (
    <TeamPanel key={team.id} title={team.name} scrollProps={scrollProps} onClose={onClose}>
      <View style={styles.row}>
        <Text style={styles.badge}>{teamTypeLabels[team.workspaceType]}</Text>
        <Text style={styles.text}>{isEnabled(catalog, team) ? "团队已启用" : "团队未启用"}</Text>
      </View>
      <AgentTeamEditor
        team={team}
        disabled={pending}
        save={(changed) => commit({ type: "save", team: changed })}
        onViewChange={onViewChange}
      />
    </TeamPanel>
  );
}

/**
 * The catalog holds one enabled id for each workspace type, so two teams of the same type can't
 * both be enabled. If the entry for "short" is "b", the short team "a" is off, and without an
 * entry every team of that type is.
 */
function isEnabled({ enabledTeamIds }: AgentTeamCatalogSnapshot, team: AgentTeamProfile): boolean {
  return enabledTeamIds[team.workspaceType] === team.id;
}
