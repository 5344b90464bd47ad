/*
 * Signs the author in and out of the community service and keeps the session's user up to date.
 * The operations share `epoch`, `credential` and `snapshot`: a sign-in raises the epoch, and an
 * operation that waited for the network compares it before it changes the session, so a late
 * answer cannot overwrite a newer sign-in. Answers pass a schema or `normalizeUser` before they
 * reach the snapshot. Failures reach the caller through `asRead`, in the service's own wording.
 */
import * as v from "valibot";
import {
  hasExpired,
  MARKETPLACE_TOKEN_PREFIX,
  type MarketplaceBindEmailInput,
  MarketplaceBindEmailInputSchema,
  type MarketplaceEmailCodeInput,
  MarketplaceEmailCodeInputSchema,
  type MarketplaceEmailCodeResult,
  MarketplaceEmailCodeResultSchema,
  type MarketplaceLoginInput,
  MarketplaceLoginInputSchema,
  type MarketplaceRegisterInput,
  MarketplaceRegisterInputSchema,
  type MarketplaceSession,
  type MarketplaceUser,
  signedInUserId,
} from "@/domain/community/account";
import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import { parse } from "@/domain/core/schema";
import { accountTokenSchema } from "./credentials";
import { httpStatusOf, marketplaceError, sessionChangedError, withErrors } from "./errors";
import { MarketplaceRequester } from "./requester";
import { normalizeUser, parseAnswer } from "./wire";

const { asRead } = withErrors(marketplaceError);

const signInAnswerSchema = v.object({
  token: v.pipe(accountTokenSchema, v.minLength(MARKETPLACE_TOKEN_PREFIX.length + 1)),
  expires_at: workspaceTimestampSchema,
  user: v.optional(v.unknown()),
});

/** The requester with the operations that begin, change and end its session. */
export class AccountGateway extends MarketplaceRequester {
  /** Restores the stored sign-in, or refreshes its user. Offline, the token stays for next time. */
  session(signal?: AbortSignal): Promise<MarketplaceSession> {
    return asRead(async () => {
      if (!this.snapshot.authenticated) await this.ready;
      // Both are taken before the request, so the answer can be matched to the sign-in it was
      // asked for.
      const { epoch, credential } = this;
      if (!credential || hasExpired(credential.expiresAt, this.now())) {
        if (credential) await this.clear();
        return this.snapshot;
      }
      try {
        const user = normalizeUser(await this.send("GET", "/me", { authenticated: true, signal }));
        if (epoch === this.epoch) {
          // While the snapshot is not signed in, the credential is one that was restored, so it
          // counts as persistent. A signed-in snapshot keeps what `write` reported: a token held
          // in memory alone stays marked that way after a refresh.
          const persistent = this.snapshot.persistent || !this.snapshot.authenticated;
          this.snapshot = signedIn(user, credential.expiresAt, persistent);
        }
      } catch (failure) {
        // A refused token is no failure for the caller, who gets the snapshot as it stands by
        // then. Anything else, such as a lost connection, is thrown.
        if (httpStatusOf(failure) !== 401) throw failure;
      }
      return this.snapshot;
    });
  }

  login(input: MarketplaceLoginInput, signal?: AbortSignal): Promise<MarketplaceSession> {
    return this.authenticate(
      "/auth/login",
      () => parse(MarketplaceLoginInputSchema, input),
      signal,
    );
  }

  register(input: MarketplaceRegisterInput, signal?: AbortSignal): Promise<MarketplaceSession> {
    // Runs inside `authenticate`, so invalid input rejects the promise instead of throwing at the
    // caller. The two renamed fields go out in the service's snake case, and a missing display
    // name as an empty text.
    const body = () => {
      const { displayName = "", emailCode, ...rest } = parse(MarketplaceRegisterInputSchema, input);
      return { ...rest, display_name: displayName, email_code: emailCode };
    };
    return this.authenticate("/auth/register", body, signal);
  }

  sendEmailCode(
    input: MarketplaceEmailCodeInput,
    signal?: AbortSignal,
  ): Promise<MarketplaceEmailCodeResult> {
    return asRead(async () => {
      const { email, purpose } = parse(MarketplaceEmailCodeInputSchema, input);
      // An "account" code is for the signed-in author and needs the token; any other purpose takes
      // the registration route without one.
      const authenticated = purpose === "account";
      const path = authenticated ? "/me/email-code" : "/auth/register/email-code";
      const answer = await this.send("POST", path, { body: { email }, authenticated, signal });
      // An answer that is no record leaves both values undefined, and the schema then decides
      // about them.
      const { expires_in: expiresIn, retry_after: retryAfter } = isRecord(answer) ? answer : {};
      return parseAnswer(MarketplaceEmailCodeResultSchema, { expiresIn, retryAfter });
    });
  }

  bindEmail(input: MarketplaceBindEmailInput, signal?: AbortSignal): Promise<MarketplaceSession> {
    return asRead(async () => {
      const { email, emailCode } = parse(MarketplaceBindEmailInputSchema, input);
      const { epoch } = this;
      const body = { email, email_code: emailCode };
      const answer = await this.send("PUT", "/me/email", { body, authenticated: true, signal });
      const user = normalizeUser(answer);
      // The answer must belong to the sign-in that asked: the epoch tells of a newer one, the id
      // of another account. Otherwise the snapshot stays untouched.
      if (epoch !== this.epoch || user.id !== signedInUserId(this.snapshot)) {
        throw sessionChangedError();
      }
      this.snapshot = { ...this.snapshot, user };
      return this.snapshot;
    });
  }

  async logout(): Promise<MarketplaceSession> {
    await this.settled;
    // Read before `clear`, because the service is told only afterwards and that request needs the
    // token.
    const token = this.credential?.token;
    await this.clear();
    // Held before the request, so a sign-in that completes meanwhile doesn't change what this
    // logout returns.
    const signedOut = this.snapshot;
    // The device is signed out, whether or not the service hears of it.
    if (token) await this.request("DELETE", "/auth/session", {}, token).catch(() => {});
    return signedOut;
  }

  private authenticate(path: string, makeBody: () => unknown, signal?: AbortSignal) {
    return asRead(async () => {
      await this.settled;
      // Makes pending sign-ins and refreshes stale. If one login runs as epoch 5 and a second
      // raises it to 6, the first one's answer finds 5 !== 6 and is reported as cancelled.
      this.epoch += 1;
      const { epoch } = this;
      const raw = await this.send("POST", path, { body: makeBody(), signal });
      const { token, expires_at: expiresAt, ...answer } = parseAnswer(signInAnswerSchema, raw);
      const user = normalizeUser(answer.user);
      if (hasExpired(expiresAt, this.now())) {
        throw new QuillmereError("protocol", "登录会话已过期，请重试。");
      }
      if (epoch !== this.epoch) throw new QuillmereError("configuration", "登录操作已取消。");
      await this.store(async () => {
        // Checked before the write, so a superseded token isn't stored, and again after it, since
        // a newer sign-in may begin while the key store works. In both cases the promise still
        // resolves, with the snapshot current by then.
        if (epoch !== this.epoch) return;
        const persistent = await this.credentials.write({ token, expiresAt });
        if (epoch !== this.epoch) return;
        this.credential = { token, expiresAt };
        this.snapshot = signedIn(user, expiresAt, persistent);
      });
      return this.snapshot;
    });
  }
}

function signedIn(user: MarketplaceUser, expiresAt: string, persistent: boolean) {
  return { authenticated: true, user, expiresAt, persistent, insecureTransport: false };
}
