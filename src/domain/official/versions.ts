const RELEASE = /^\d+\.\d+\.\d+$/;

/** A pre-release, whether announced or running, never counts. */
export function hasNewAppVersion(latest: string | undefined, current: string): boolean {
  if (latest === undefined || !RELEASE.test(latest) || !RELEASE.test(current)) return false;
  return versionOlder(current, latest);
}

/** Compares the leading digits of the first three parts; a missing part counts as 0. */
export function versionOlder(a: string, b: string): boolean {
  const at = [0, 1, 2].find((index) => numberAt(a, index) !== numberAt(b, index));
  return at !== undefined && numberAt(a, at) < numberAt(b, at);
}

function numberAt(version: string, index: number): number {
  return Number(/^\d+/.exec(version.split(".")[index] ?? "")?.[0] ?? 0);
}
