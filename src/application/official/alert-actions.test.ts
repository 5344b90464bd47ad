/*
 * Checks that loading announcements keeps to itself: parallel loads share a request, and failures
 * neither erase earlier messages nor touch the general error.
 */
import { expect, test } from "vitest";
import { startCommunity, startCommunityApp } from "../../../tests/support/apps/community";
import { startManagedApp } from "../../../tests/support/apps/managed-models";
import { isNewVersionPublished } from "./state";

test("loads share one request, and a failed one keeps the last announcements", async () => {
  const { service, app } = await startManagedApp();
  service.publicData.alerts = { desketop: ["甲"], appLatestVersion: "v9.0.0" };
  await Promise.all([app.state.refreshAppAlerts(), app.state.refreshAppAlerts()]);
  // Both calls were made before the first could finish, so the second joined it.
  expect(service.requests).toHaveLength(1);
  expect(isNewVersionPublished(app.state)).toBe(true);

  service.faults.offline = true;
  await app.state.refreshAppAlerts();
  expect(app.state).toMatchObject({
    appAlerts: { messages: ["甲"] },
    appAlertsError: "读取官方公告失败，请稍后重试。",
    appAlertsPending: false,
    lastError: null,
  });
});

test("what the drawer asks offline raises no error, and clears none", async () => {
  const { service, app: earlier } = await startCommunity();
  service.faults.offline = true;
  // Started offline from the disk of an app that had run before, so restoring the session has to
  // fail at first.
  const app = await startCommunityApp(service, earlier.disk.afterPowerCut());
  const lastError = { code: "storage", message: "保存失败。" } as const;
  app.store.setState({ lastError });
  await Promise.all([app.market.restore({ quiet: true }), app.state.refreshAppAlerts()]);
  // `toBe` demands the very same object, which rules out clearing the error and setting an equal
  // one.
  expect(app.state.lastError).toBe(lastError);

  service.faults.offline = false;
  await app.market.restore({ quiet: true });
  expect(app.state.marketplaceSession?.authenticated).toBe(true);
});
