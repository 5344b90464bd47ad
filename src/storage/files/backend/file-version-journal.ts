/**
 * Numbers this process's changes, since the device's modification times can be too coarse or
 * missing.
 */
export class FileVersionJournal {
  private latest = 0;
  private readonly versions = new Map<string, number>();

  changed(path: string): void {
    this.latest += 1;
    this.versions.set(path, this.latest);
  }

  /** A later write to this path gets a new number, so the old one can be dropped. */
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
