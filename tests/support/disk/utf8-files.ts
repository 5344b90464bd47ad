import type { DeviceFiles } from "@/platform/platform";

/** As on a phone, every write encodes its text and every read decodes a new one. */
export function utf8Files(files: DeviceFiles): DeviceFiles {
  // The memory files keep the tree, and in place of each text a key to its bytes.
  const contents = new Map<string, Buffer>();
  let count = 0;
  const release = async (path: string) => {
    if ((await files.entry(path))?.kind === "file") contents.delete(await files.readText(path));
  };
  return {
    entry: (path) => files.entry(path),
    list: (folder) => files.list(folder),
    createFolder: (folder) => files.createFolder(folder),
    readText: async (file) => String(contents.get(await files.readText(file))?.toString("utf8")),
    async writeText(file, text) {
      await release(file);
      count += 1;
      contents.set(String(count), Buffer.from(text));
      await files.writeText(file, String(count));
    },
    flush: (paths) => files.flush(paths),
    async move(from, to) {
      await release(to);
      await files.move(from, to);
    },
    async delete(path) {
      await release(path);
      await files.delete(path);
    },
  };
}
