import { File, Paths } from "expo-file-system";
import type { InstantNotes } from "@/platform/platform";

export const phoneNotes: InstantNotes = {
  read(name) {
    const file = fileOf(name);
    return file.exists ? file.textSync() : null;
  },
  write: (name, text) => fileOf(name).write(text),
  delete(name) {
    const file = fileOf(name);
    if (file.exists) file.delete();
  },
};

function fileOf(name: string): File {
  return new File(Paths.document, `${name}.note`);
}
