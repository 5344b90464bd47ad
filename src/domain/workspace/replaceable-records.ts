/** Records that have no other copy, and that the app can begin anew when the author gives them up. */
export type ReplaceableRecord = "rootText" | "teams" | "analysis" | "usage" | "sync";
