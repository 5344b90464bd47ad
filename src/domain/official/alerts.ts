/*
 * Turns the answer of the official service into the alerts for the app. parseAppAlerts checks it
 * against a schema, where a bad message list fails the whole file while a bad version or docs
 * address is merely left out, and then picks one of the two message lists.
 */
import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { plainHttpUrl } from "./base-url";
import { parseAnswer } from "./protocol";

/** What the official service tells every installation. */
export interface AppAlerts {
  readonly messages: readonly string[];
  readonly appLatestVersion?: string | undefined;
  /** Of the desktop edition. */
  readonly pcLatestVersion?: string | undefined;
  readonly officialDocsUrl?: string | undefined;
}

export const APP_ALERTS_FAILED = "读取官方公告失败，请稍后重试。";

const messagesSchema = v.pipe(v.array(trimmedTextSchema(1, 500)), v.maxLength(20));

/**
 * Trimming comes first so that the v is at the start when it is removed: " V1.4.0-beta.2 " becomes
 * 1.4.0-beta.2, while 1.4 fails for want of a third part.
 */
const versionSchema = v.pipe(
  v.string(),
  v.transform((version) => version.trim().replace(/^v/i, "")),
  v.maxLength(64),
  v.regex(/^\d+\.\d+\.\d+(?:-[a-z0-9]+(?:[.-][a-z0-9]+)*)?$/i),
);

const docsUrlSchema = v.pipe(
  trimmedTextSchema(1, 2048),
  v.check((address) => !/[\\\s]/.test(address) && plainHttpUrl(address)?.protocol === "https:"),
);

const alertFileSchema = v.object({
  desketop: messagesSchema, // the service spells it so
  app: v.optional(messagesSchema),
  appLatestVersion: absentIfInvalid(versionSchema),
  pcLatestVersion: absentIfInvalid(versionSchema),
  officialDocsUrl: absentIfInvalid(docsUrlSchema),
});

export function parseAppAlerts(file: unknown): AppAlerts {
  const parsed = parseAnswer(alertFileSchema, file, "官方公告格式无效，请稍后重试。");
  const { desketop, app, ...published } = parsed;
  // An empty app list is not nullish, so it still replaces desketop and yields no messages.
  return { messages: app ?? desketop, ...published };
}

function absentIfInvalid(schema: v.GenericSchema<string>) {
  // The fallback covers an invalid value and optional a missing one; both end as undefined.
  return v.fallback(v.optional(schema), undefined);
}
