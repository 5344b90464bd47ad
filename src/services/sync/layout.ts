// Where things lie in the remote sync folder. The desktop edition expects exactly these paths.

export const SPACES_FOLDER = "spaces";

export function spaceFolder(spaceId: string): string {
  return `${SPACES_FOLDER}/${spaceId}`;
}

export function devicesFolder(spaceId: string): string {
  return `${spaceFolder(spaceId)}/devices`;
}

export function deviceFolder(spaceId: string, deviceId: string): string {
  return `${devicesFolder(spaceId)}/${deviceId}`;
}

export function packFolder(spaceId: string, pack: string): string {
  return `${spaceFolder(spaceId)}/objects/${pack.slice(0, 2)}`;
}

export function packPath(spaceId: string, pack: string): string {
  return `${packFolder(spaceId, pack)}/${pack}.json`;
}

/** Commits lie in groups of 256, because hosts limit the length of a listing. */
export function commitGroup(sequence: number): string {
  return String(Math.floor((sequence - 1) / 256)).padStart(10, "0");
}

/** `folder` is the one that holds "head.json" and "commits". */
export function commitPath(folder: string, sequence: number, hash: string): string {
  const name = `${String(sequence).padStart(12, "0")}-${hash}.json`;
  return `${folder}/commits/${commitGroup(sequence)}/${name}`;
}

export const COMMIT_GROUP_NAME = /^\d{10}$/;
export const COMMIT_FILE_NAME = /^\d{12}-[a-f0-9]{64}\.json$/;

/** Reads a name that matches `COMMIT_FILE_NAME`. */
export function parseCommitFileName(name: string): { sequence: number; hash: string } {
  return { sequence: Number(name.slice(0, 12)), hash: name.slice(13, -".json".length) };
}
