/*
 * Creates the services behind the marketplace, the agent team plaza and feedback. The plaza and
 * feedback gateways wrap the marketplace gateway instead of making their own, while installed
 * content and teams go into the repositories of the shared storage.
 */
import type { Platform } from "@/platform/platform";
import { HttpFeedbackGateway } from "@/services/community/feedback/gateway";
import { PlatformFeedbackImages } from "@/services/community/feedback/images";
import { createMarketplaceGateway } from "@/services/community/marketplace/gateway";
import { MarketplaceService } from "@/services/community/marketplace/service";
import { HttpAgentTeamMarketplaceGateway } from "@/services/community/plaza/gateway";
import { AgentTeamMarketplaceService } from "@/services/community/plaza/service";
import type { AppStorage } from "./compose-storage";

/** Builds the marketplace, the plaza and feedback on one gateway, and so on one account. */
export function composeCommunity(platform: Platform, storage: AppStorage) {
  const gateway = createMarketplaceGateway(platform);
  const { version } = platform.configuration;
  // Each call of `createId` draws a new UUID, so two installs of a team get separate ids. Feedback
  // carries the app version and a fixed platform name.
  return {
    marketplace: new MarketplaceService(gateway, storage.marketplace, platform.digests),
    agentTeamMarketplace: new AgentTeamMarketplaceService(
      new HttpAgentTeamMarketplaceGateway(gateway),
      storage.agentTeams,
      { createId: () => `team-${platform.random.uuid()}`, now: storage.files.now },
    ),
    feedback: new HttpFeedbackGateway(gateway, { version, platform: "android" }),
    feedbackImages: new PlatformFeedbackImages(platform.pickers),
  };
}
