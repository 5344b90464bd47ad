import * as v from "valibot";
import { MARKETPLACE_TOKEN_PREFIX } from "@/domain/community/account";
import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { parse, safeParse } from "@/domain/core/schema";
import type { SecretStore } from "@/platform/platform";

export const MARKETPLACE_SESSION_KEY = "quillmere.marketplace.session.v1";

export interface MarketplaceCredential {
  readonly token: string;
  readonly expiresAt: string;
}

export const accountTokenSchema = v.pipe(
  v.string(),
  v.maxLength(2048),
  // With a message of its own, since the library's would quote the token.
  v.startsWith(MARKETPLACE_TOKEN_PREFIX, "Expected an account token."),
);

const storedCredentialSchema = v.strictObject({
  schemaVersion: v.literal(1),
  token: accountTokenSchema,
  expiresAt: workspaceTimestampSchema,
});

/** Keeps the account's token between starts, in the key store and nowhere else. */
export class MobileMarketplaceCredentials {
  private memory: MarketplaceCredential | null = null;

  constructor(
    private readonly secrets: SecretStore,
    /** Keeps the token in memory only. */
    private readonly preview = false,
  ) {}

  async read(): Promise<MarketplaceCredential | null> {
    if (this.preview) return this.memory;
    try {
      const text = await this.secrets.get(MARKETPLACE_SESSION_KEY);
      if (!text) return null;
      const stored = safeParse(storedCredentialSchema, JSON.parse(text));
      if (stored.success) return { token: stored.output.token, expiresAt: stored.output.expiresAt };
      await this.clear();
      return null;
    } catch {
      // Without the cause: a syntax error quotes the text.
      throw new QuillmereError("storage", "无法读取技能广场登录，请重新登录。");
    }
  }

  /** Says whether the token will survive a restart. */
  async write(credential: MarketplaceCredential): Promise<boolean> {
    const stored = parse(storedCredentialSchema, { schemaVersion: 1, ...credential });
    this.memory = credential;
    if (this.preview) return false;
    try {
      await this.secrets.set(MARKETPLACE_SESSION_KEY, JSON.stringify(stored));
      return true;
    } catch {
      await this.clear(); // or the next start would sign in with an older token
      this.memory = credential;
      return false;
    }
  }

  async clear(): Promise<void> {
    this.memory = null;
    if (this.preview) return;
    await this.secrets.delete(MARKETPLACE_SESSION_KEY).catch((cause) => {
      throw new QuillmereError("storage", "无法清除技能广场登录，请重试退出。", { cause });
    });
  }
}
