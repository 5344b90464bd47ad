import { expect, test } from "vitest";
import { contentRef } from "@/domain/community/marketplace/content";
import { startManagedApp } from "../../tests/support/apps/managed-models";
import { doneValue } from "../../tests/support/apps/outcome";
import { DEMO_ACCOUNT, DEMO_SITE_KEYS, fillOfficialService } from "./content";

test("the app takes all that the demo offers, which a second start does not double", async () => {
  const { service, app } = await startManagedApp();
  fillOfficialService(service);
  fillOfficialService(service);
  expect(await app.market.login(DEMO_ACCOUNT)).toBe(true);

  await app.market.list({});
  const items = app.state.marketplacePage?.items ?? [];
  expect(items).toHaveLength(4);
  for (const ref of items.map(contentRef)) {
    expect(await app.market.preview(ref)).not.toBeNull();
  }
  for (const { id } of service.teams.all) expect(await app.plaza.install(id)).toBeTruthy();

  doneValue(await app.state.refreshManagedModels("site", DEMO_SITE_KEYS.main));
  doneValue(await app.state.mergeSiteModelQuota(DEMO_SITE_KEYS.topUp));
  await app.state.refreshAppAlerts();
  expect(app.state.appAlertsError).toBeNull();
});
