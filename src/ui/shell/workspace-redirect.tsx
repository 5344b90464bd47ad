import { Redirect } from "expo-router";

/** Redirects old assistant links and unknown routes to the workspace. */
export function WorkspaceRedirect() {
  return <Redirect href="/" />;
}
