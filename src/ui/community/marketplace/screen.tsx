import { useState } from "react";
import type { MarketplaceContentDetail } from "@/domain/community/marketplace/content";
import type { MarketplaceInstallPreview } from "@/domain/community/marketplace/install";
import { useAppStore } from "@/ui/app-store";
import { SignedOutPage } from "@/ui/community/account/signed-out";
import { CommunityScreen } from "@/ui/community/screen";
import { CommunityTabs, useCommunityTabs } from "@/ui/community/tabs";
import { MarketplaceBrowse } from "./browse/browse";
import { contentKey } from "./content-key";
import { MarketplaceInstall } from "./install/panel";
import { MarketplacePublishForm } from "./publish/form";

export function MarketplaceScreen() {
  const pending = useAppStore((app) => app.marketplacePending);
  return (
    <CommunityScreen title="技能广场" busy={pending} signedOut={<SignedOutPage />}>
      <MarketplaceContent />
    </CommunityScreen>
  );
}

function MarketplaceContent() {
  const pending = useAppStore((app) => app.marketplacePending);
  const { tab, editing, select, edit } = useCommunityTabs<MarketplaceContentDetail>();
  const [preview, setPreview] = useState<MarketplaceInstallPreview | null>(null);
  return (
    <>
      <CommunityTabs
        label="技能广场页面"
        publishLabel="发布内容"
        selected={tab}
        disabled={pending}
        onSelect={select}
      />
      {tab === "publish" ? (
        <MarketplacePublishForm
          key={editing ? contentKey(editing) : "new"}
          editing={editing}
          onDone={() => select("mine")}
          onCancel={() => select("mine")}
        />
      ) : (
        <MarketplaceBrowse key={tab} mine={tab === "mine"} onInstall={setPreview} onEdit={edit} />
      )}
      {preview && (
        <MarketplaceInstall
          preview={preview}
          onRefresh={setPreview}
          onClose={() => setPreview(null)}
        />
      )}
    </>
  );
}
