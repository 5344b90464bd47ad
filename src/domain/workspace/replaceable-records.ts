/** Records that have no other copy, and that the app can begin anew when the author gives them up. */
export type ReplaceableRecord = "teams" | "analysis" | "usage" | "sync";
