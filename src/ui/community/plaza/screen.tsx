/*
 * Draws the team plaza inside the community frame, which shows either the signed-out page or the
 * tabs. The outer component loads the team catalog if none is held and reports plaza errors as
 * toasts. The inner one switches between the list and the publish form, and both forms of leaving
 * the publish form lead to the author's own list.
 */
import { useEffect } from "react";
import type { AgentTeamMarketplaceSummary } from "@/domain/community/plaza/records";
import { useAppStore } from "@/ui/app-store";
import { SignedOutPage } from "@/ui/community/account/signed-out";
import { CommunityScreen } from "@/ui/community/screen";
import { CommunityTabs, useCommunityTabs } from "@/ui/community/tabs";
import { useErrorToast } from "@/ui/kit/toasts/use-error-toast";
import { TeamPlazaList } from "./list";
import { TeamPlazaPublishForm } from "./publish-form";

export function AgentTeamPlazaScreen() {
  const busy = useAppStore((app) => app.marketplacePending || app.agentTeamPlazaPending);
  const hasCatalog = useAppStore((app) => app.agentTeamCatalog !== null);
  const loadAgentTeams = useAppStore((app) => app.loadAgentTeams);
  useErrorToast(useAppStore((app) => app.agentTeamPlazaError));
  useEffect(() => {
    // The effect runs again only when its dependencies change, so a load that leaves the catalog
    // null is not repeated until the next mount.
    if (!hasCatalog) void loadAgentTeams();
  }, [hasCatalog, loadAgentTeams]);
  return (
    <CommunityScreen
      title="团队广场"
      busy={busy}
      signedOut={<SignedOutPage description="发现、安装和分享智能体团队，与技能广场共用账号。" />}
    >
      <TeamPlazaContent />
    </CommunityScreen>
  );
}

function TeamPlazaContent() {
  const pending = useAppStore((app) => app.agentTeamPlazaPending);
  const { tab, editing, select, edit } = useCommunityTabs<AgentTeamMarketplaceSummary>();
  // The keys discard local state. Another publication gets a fresh form, and going from the public
  // list to the author's own mounts a new list.
  return (
    <>
      <CommunityTabs
        label="团队广场页面"
        publishLabel="发布团队"
        selected={tab}
        disabled={pending}
        onSelect={select}
      />
      {tab === "publish" ? (
        <TeamPlazaPublishForm
          key={editing?.id ?? "new"}
          editing={editing}
          onDone={() => select("mine")}
          onCancel={() => select("mine")}
        />
      ) : (
        <TeamPlazaList
          key={tab}
          mine={tab === "mine"}
          onEdit={edit}
          onPublish={() => select("publish")}
        />
      )}
    </>
  );
}
