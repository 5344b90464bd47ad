import { throwIfAborted } from "@/agent/transport/http/abort";
import { once } from "@/domain/core/once";
import type { Credential } from "./credential-store";

/** Where an auth method may look for a key that was not stored. */
export interface AuthContext {
  env(name: string): Promise<string | undefined>;
  fileExists(path: string): Promise<boolean>;
}

export interface ApiKeyAuth {
  /** Shown when the key is asked for. */
  readonly name: string;
  login?(interaction: LoginInteraction): Promise<Credential>;
  resolve(input: AuthInput): Promise<AuthResolution | undefined>;
}

export interface LoginInteraction {
  readonly signal?: AbortSignal | undefined;
  prompt(question: { readonly type: "secret"; readonly message: string }): Promise<string>;
}

export interface AuthInput {
  readonly ctx: AuthContext;
  readonly credential?: Credential | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface AuthResolution {
  readonly auth: { readonly apiKey?: string };
  readonly env?: Credential["env"];
  /** "stored credential", or the name of an environment variable. */
  readonly source?: string;
}

export interface OAuthOperations {
  login(interaction: LoginInteraction, options?: unknown): Promise<Credential>;
  refresh(credential: Credential, signal?: AbortSignal): Promise<Credential>;
  toAuth(credential: Credential): Promise<AuthResolution["auth"]>;
}

export interface OAuthLabels {
  readonly name: string;
  readonly isSubscription?: boolean;
  readonly loginLabel?: string;
}

const STORED = "stored credential";

/** A phone has no environment. */
export function createMobileAuthContext(): AuthContext {
  return { env: async () => undefined, fileExists: async () => false };
}

export function storedCredentialApiKeyAuth(name = "API key"): ApiKeyAuth {
  return {
    name,
    resolve: async ({ credential }) =>
      credential?.key ? { auth: { apiKey: credential.key }, source: STORED } : undefined,
  };
}

/** The stored key, else the first of these environment variables that has a value. */
export function envApiKeyAuth(name: string, variables: readonly string[]): Required<ApiKeyAuth> {
  return {
    name,
    async login(interaction) {
      throwIfAborted(interaction.signal);
      const key = await interaction.prompt({ type: "secret", message: `Enter ${name}` });
      throwIfAborted(interaction.signal);
      return { type: "api_key", key };
    },
    async resolve({ ctx, credential, signal }) {
      throwIfAborted(signal);
      if (credential?.key) {
        return { auth: { apiKey: credential.key }, env: credential.env, source: STORED };
      }
      for (const variable of variables) {
        const apiKey = await ctx.env(variable);
        throwIfAborted(signal);
        if (apiKey) return { auth: { apiKey }, source: variable };
      }
      return undefined;
    },
  };
}

/** Loads the implementation on first use, and only once: a failed load stays failed. */
export function lazyOAuth({
  load,
  ...labels
}: OAuthLabels & { load(): Promise<OAuthOperations> }): OAuthLabels & OAuthOperations {
  const loaded = once(async () => load());
  return {
    ...labels,
    login: async (interaction, options) => (await loaded()).login(interaction, options),
    refresh: async (credential, signal) => (await loaded()).refresh(credential, signal),
    toAuth: async (credential) => (await loaded()).toAuth(credential),
  };
}
