/*
 * Checks the names of custom providers and merges them into the list of built-in ones. Names are
 * normalised before every comparison, so case and outer spaces make no difference. The normalised
 * name serves as both the id and the label.
 */
import { normalizeProviderId } from "@/domain/models/providers";

interface ProviderOption {
  readonly value: string;
  readonly label: string;
}

export type CustomProviderName =
  | { readonly status: "ok"; readonly provider: string }
  | { readonly status: "invalid"; readonly message: string };

export const CUSTOM_PROVIDER_NAME_MAX = 120;
/** The built-in choice for any other compatible service; always listed last. */
const OTHER_COMPAT_PROVIDER = "custom";

export function builtinProviderSets(options: readonly ProviderOption[]) {
  return {
    values: new Set(options.map(({ value }) => normalizeProviderId(value))),
    labels: new Set(options.map(({ label }) => normalizeProviderId(label))),
  };
}

/** Custom providers are stored nowhere but in the models that name them. */
export function collectUserProviderIds(
  providers: readonly string[],
  builtinValues: ReadonlySet<string>,
): readonly string[] {
  // The set keeps the order of first appearance, so ["b", "a", "B"] gives "b", then "a".
  const ids = new Set(providers.map(normalizeProviderId));
  return [...ids].filter((id) => id !== "" && !builtinValues.has(id));
}

export function mergeProviderSelectOptions(
  builtin: readonly ProviderOption[],
  providers: readonly string[],
): readonly ProviderOption[] {
  // Only values are compared here, not labels: an id already in use that equals a built-in label
  // stays in the list, although a new one would be refused.
  const customIds = collectUserProviderIds(providers, builtinProviderSets(builtin).values);
  return [
    ...builtin.filter(({ value }) => value !== OTHER_COMPAT_PROVIDER),
    ...customIds.map((id) => ({ value: id, label: id })),
    ...builtin.filter(({ value }) => value === OTHER_COMPAT_PROVIDER),
  ];
}

/**
 * Does not look for an existing custom provider of that name; such a name gives "ok" with the same
 * id.
 */
export function resolveCustomProviderName(
  name: string,
  builtin: readonly ProviderOption[],
): CustomProviderName {
  const provider = normalizeProviderId(name);
  if (provider === "") return { status: "invalid", message: "请输入提供商名称" };
  // Measured after normalising, so outer spaces do not count towards the limit.
  if (provider.length > CUSTOM_PROVIDER_NAME_MAX) {
    return { status: "invalid", message: `提供商名称不能超过 ${CUSTOM_PROVIDER_NAME_MAX} 个字符` };
  }
  const { values, labels } = builtinProviderSets(builtin);
  // Labels are refused too, since the list would otherwise show two entries that look alike.
  if (values.has(provider) || labels.has(provider)) {
    return { status: "invalid", message: "这是内置提供商，请直接从列表选择" };
  }
  return { status: "ok", provider };
}
