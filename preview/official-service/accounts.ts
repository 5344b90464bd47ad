import { createHash, randomBytes, randomInt, randomUUID } from "node:crypto";
import * as v from "valibot";
import { MARKETPLACE_TOKEN_PREFIX } from "@/domain/community/account";
import { type Call, marketRoute, Refusal, type Route } from "./routes";

export interface User {
  readonly id: string;
  readonly username: string;
  readonly display_name: string;
  readonly created_at: string;
  email: string | null;
  email_verified_at: string | null;
}

export interface AccountData {
  readonly accounts: { readonly user: User; readonly passwordHash: string }[];
  sessions: { readonly tokenHash: string; readonly userId: string; readonly expiresAt: string }[];
}

const SESSION_MS = 30 * 24 * 3_600_000;
const CODE_SECONDS = 600;
const RESEND_SECONDS = 60;

const emailBody = v.object({ email: v.string() });
const bindBody = v.object({ email: v.string(), email_code: v.string() });
const loginBody = v.object({ username: v.string(), password: v.string() });
const registerBody = v.object({
  ...loginBody.entries,
  ...bindBody.entries,
  display_name: v.string(),
});

export class Accounts {
  /** The mail that a real service would have sent, by address. */
  private readonly codes = new Map<string, { readonly code: string; readonly sentAt: number }>();

  constructor(
    private readonly data: AccountData,
    private readonly onEmailCode?: (email: string, code: string) => void,
  ) {}

  /** An account without an e-mail address. */
  add(username: string, password: string, displayName = ""): User {
    const user = {
      id: randomUUID(),
      username,
      display_name: displayName,
      created_at: new Date().toISOString(),
      email: null,
      email_verified_at: null,
    };
    this.data.accounts.push({ user, passwordHash: hashOf(user.id + password) });
    return user;
  }

  emailCode(email: string): string {
    const sent = this.codes.get(email);
    if (!sent) throw new Error(`No code was sent to ${email}.`);
    return sent.code;
  }

  revokeTokens(): void {
    this.data.sessions = [];
  }

  /** Refuses with 401 without a live token. */
  userOf({ token = "" }: Call): User {
    const session = this.data.sessions.find(({ tokenHash }) => tokenHash === hashOf(token));
    if (!session || Date.parse(session.expiresAt) <= Date.now()) throw new Refusal(401);
    return this.user(session.userId);
  }

  user(id: string): User {
    const account = this.data.accounts.find(({ user }) => user.id === id);
    if (!account) throw new Refusal(404);
    return account.user;
  }

  routes(): Route[] {
    return [
      marketRoute("GET", "/me", (call) => this.userOf(call)),
      marketRoute("POST", "/auth/login", ({ body }) => this.login(v.parse(loginBody, body))),
      marketRoute("POST", "/auth/register", ({ body }) =>
        this.register(v.parse(registerBody, body)),
      ),
      marketRoute("POST", "/auth/register/email-code", (call) => this.sendCode(call)),
      marketRoute("POST", "/me/email-code", (call) => {
        this.unverifiedUserOf(call);
        return this.sendCode(call);
      }),
      marketRoute("PUT", "/me/email", (call) => {
        const user = this.unverifiedUserOf(call);
        return Object.assign(user, this.verify(v.parse(bindBody, call.body)));
      }),
      marketRoute("DELETE", "/auth/session", ({ token = "" }) => {
        this.data.sessions = this.data.sessions.filter((one) => one.tokenHash !== hashOf(token));
      }),
    ];
  }

  private login({ username, password }: v.InferOutput<typeof loginBody>) {
    const account = this.data.accounts.find(({ user }) => user.username === username);
    if (!account || account.passwordHash !== hashOf(account.user.id + password)) {
      throw new Refusal(401, "invalid_login");
    }
    return this.signIn(account.user);
  }

  private register(body: v.InferOutput<typeof registerBody>) {
    if (this.data.accounts.some(({ user }) => user.username === body.username)) {
      throw new Refusal(409, "username_or_email_taken");
    }
    const address = this.verify(body);
    const user = this.add(body.username, body.password, body.display_name);
    return this.signIn(Object.assign(user, address));
  }

  private signIn(user: User) {
    const token = MARKETPLACE_TOKEN_PREFIX + randomBytes(24).toString("hex");
    const expiresAt = new Date(Date.now() + SESSION_MS).toISOString();
    this.data.sessions.push({ tokenHash: hashOf(token), userId: user.id, expiresAt });
    return { token, expires_at: expiresAt, user };
  }

  private unverifiedUserOf(call: Call): User {
    const user = this.userOf(call);
    if (user.email_verified_at) throw new Refusal(409, "email_already_verified");
    return user;
  }

  private sendCode({ body }: Call) {
    const { email } = v.parse(emailBody, body);
    if (!email.includes("@")) throw new Refusal(400, "invalid_email");
    if (this.data.accounts.some(({ user }) => user.email === email)) {
      throw new Refusal(409, "email_taken");
    }
    if (Date.now() - (this.codes.get(email)?.sentAt ?? 0) < RESEND_SECONDS * 1000) {
      throw new Refusal(429, "email_send_limited");
    }
    const code = String(randomInt(100_000, 1_000_000));
    this.codes.set(email, { code, sentAt: Date.now() });
    this.onEmailCode?.(email, code);
    return { expires_in: CODE_SECONDS, retry_after: RESEND_SECONDS };
  }

  private verify({ email, email_code }: v.InferOutput<typeof bindBody>) {
    const sent = this.codes.get(email);
    if (sent?.code !== email_code || Date.now() - sent.sentAt > CODE_SECONDS * 1000) {
      throw new Refusal(400, "invalid_email_code");
    }
    this.codes.delete(email);
    return { email, email_verified_at: new Date().toISOString() };
  }
}

function hashOf(secret: string): string {
  return createHash("sha256").update(secret).digest("hex");
}
