// The one community account, which serves the skill marketplace, the team plaza and feedback.
import * as v from "valibot";
import {
  textSchema,
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { communityIdSchema, parseServiceTime } from "./fields";

/** Every account token of the official service begins with it. */
export const MARKETPLACE_TOKEN_PREFIX = "qmtoken_";

const EMAIL_MAX_LENGTH = 320;
const EMAIL = /^[\w'+-]+(?:\.[\w'+-]+)*@(?:[a-z0-9][a-z0-9-]*\.)+[a-z]{2,}$/i;

const emailAddressSchema = v.pipe(v.string(), v.maxLength(EMAIL_MAX_LENGTH), v.regex(EMAIL));
const emailCodeSchema = v.pipe(v.string(), v.trim(), v.regex(/^[0-9]{6}$/));

export const MarketplaceEmailSchema = v.pipe(
  v.string(),
  v.trim(),
  v.toLowerCase(),
  emailAddressSchema,
);

export const MarketplaceUserSchema = v.strictObject({
  id: communityIdSchema,
  username: trimmedTextSchema(1, 120),
  email: v.exactOptional(emailAddressSchema),
  emailVerifiedAt: v.exactOptional(workspaceTimestampSchema),
  displayName: trimmedTextSchema(1, 120),
  avatarUrl: v.string(),
  bio: v.string(),
  createdAt: workspaceTimestampSchema,
});
export type MarketplaceUser = RecordOf<typeof MarketplaceUserSchema>;

const MarketplaceSessionSchema = v.pipe(
  v.strictObject({
    authenticated: v.boolean(),
    user: v.exactOptional(MarketplaceUserSchema),
    expiresAt: v.exactOptional(workspaceTimestampSchema),
    /** False when the key store refused the token, so that the sign-in ends with this run. */
    persistent: v.boolean(),
    insecureTransport: v.boolean(),
  }),
  rules(({ authenticated, user }, report) => {
    if (authenticated && !user) {
      report(["user"], "Authenticated marketplace sessions require a user.");
    }
  }),
);
export type MarketplaceSession = RecordOf<typeof MarketplaceSessionSchema>;

export const SIGNED_OUT_SESSION: MarketplaceSession = Object.freeze({
  authenticated: false,
  persistent: false,
  insecureTransport: false,
});

export const MarketplaceLoginInputSchema = v.strictObject({
  username: trimmedTextSchema(1, 120),
  password: textSchema(1, 128),
});
export type MarketplaceLoginInput = RecordOf<typeof MarketplaceLoginInputSchema>;

export const MarketplaceRegisterInputSchema = v.strictObject({
  username: trimmedTextSchema(3, 120),
  password: textSchema(8, 128),
  displayName: v.optional(trimmedTextSchema(0, 120)),
  email: MarketplaceEmailSchema,
  emailCode: emailCodeSchema,
});
export type MarketplaceRegisterInput = RecordOf<typeof MarketplaceRegisterInputSchema>;

export const MarketplaceEmailCodeInputSchema = v.strictObject({
  email: MarketplaceEmailSchema,
  /** For a new account, or to bind an address to the signed-in one. */
  purpose: v.picklist(["register", "account"]),
});
export type MarketplaceEmailCodeInput = RecordOf<typeof MarketplaceEmailCodeInputSchema>;

/** In seconds. */
export const MarketplaceEmailCodeResultSchema = v.strictObject({
  expiresIn: wholeNumberSchema(1, 3600),
  retryAfter: wholeNumberSchema(1, 3600),
});
export type MarketplaceEmailCodeResult = RecordOf<typeof MarketplaceEmailCodeResultSchema>;

export const MarketplaceBindEmailInputSchema = v.strictObject({
  email: MarketplaceEmailSchema,
  emailCode: emailCodeSchema,
});
export type MarketplaceBindEmailInput = RecordOf<typeof MarketplaceBindEmailInputSchema>;

export function signedInUserId(session: MarketplaceSession | null): string | undefined {
  return session?.authenticated ? session.user?.id : undefined;
}

/** A missing or unreadable expiry counts as past. */
export function hasExpired(expiresAt: string | undefined, now: number): boolean {
  return !(parseServiceTime(expiresAt ?? "") > now);
}
