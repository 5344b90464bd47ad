import { Redirect } from "expo-router";

/** Where old links to the assistant lead, and addresses that lead nowhere. */
export function WorkspaceRedirect() {
  return <Redirect href="/" />;
}
