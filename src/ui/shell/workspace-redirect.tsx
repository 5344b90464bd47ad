import { useFocusEffect, useRouter } from "expo-router";

/**
 * Leads old assistant links and unknown routes to the workspace. A link may reach the running app,
 * which then goes back to the workspace that it has.
 */
export function WorkspaceRedirect() {
  const router = useRouter();
  useFocusEffect(() => {
    if (router.canGoBack()) router.back(); // into the workspace's stack, or another would open
    router.dismissTo("/");
  });
  return null;
}
