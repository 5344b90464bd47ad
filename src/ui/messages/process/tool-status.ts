/**
 * A call starts as running, and its end event replaces that with the status it carries.
 */
export type ToolStatus = "running" | "succeeded" | "failed" | "cancelled";
