export function parseUrl(text: string, base?: string): URL | undefined {
  try {
    return new URL(text, base);
  } catch {
    return undefined; // not an absolute URL, and not one with the base
  }
}

export function isHttp(url: URL): boolean {
  return url.protocol === "http:" || url.protocol === "https:";
}

/** The normalised form of an http or https URL. */
export function httpUrl(text = ""): string | undefined {
  const url = parseUrl(text.trim());
  return url && isHttp(url) ? url.href : undefined;
}

export function hostOf(url = ""): string | undefined {
  return parseUrl(url)?.hostname || undefined;
}
