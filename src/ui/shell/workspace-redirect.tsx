import { Redirect } from "expo-router";

/** Where old links to the assistant lead. */
export function WorkspaceRedirect() {
  return <Redirect href="/" />;
}
