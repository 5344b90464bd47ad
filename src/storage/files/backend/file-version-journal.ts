/**
 * Numbers the changes that this run makes, since a device's own times can be too coarse to tell two
 * apart, or missing.
 */
export class FileVersionJournal {
  private latest = 0;
  private readonly versions = new Map<string, number>();

  changed(path: string): void {
    this.latest += 1;
    this.versions.set(path, this.latest);
  }

  /** Whatever comes to this path later is a change of its own, so nothing need be remembered. */
  gone(path: string): void {
    this.versions.delete(path);
  }

  /** The last change of a file, or of a folder around it. */
  versionOf(file: string): number {
    let version = this.versions.get(file) ?? 0;
    for (let end = file.lastIndexOf("/"); end > 0; end = file.lastIndexOf("/", end - 1)) {
      version = Math.max(version, this.versions.get(file.slice(0, end)) ?? 0);
    }
    return version;
  }
}
