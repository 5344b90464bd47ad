import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { utf8Decode, utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import {
  AGENT_TEAM_PACKAGE_FORMAT,
  AGENT_TEAM_PACKAGE_VERSION,
  AgentTeamPackageManifestSchema,
} from "@/domain/teams/package-manifest";
import { AGENT_TEAM_PROFILE_NAME_MAX_LENGTH, type AgentTeamProfile } from "@/domain/teams/profile";
import { readOnlyZipEntry } from "@/services/import/zip/archive";
import { createZip } from "./zip";

export const AGENT_TEAM_PACKAGE_MAX_BYTES = 5 * 2 ** 20;
export const AGENT_TEAM_PACKAGE_EXTENSION = ".quillmere-team.zip";
const MANIFEST_MAX_BYTES = 4 * 2 ** 20;
const MANIFEST_NAME = "quillmere-agent-team.json";

export function createAgentTeamPackage(
  team: AgentTeamProfile,
  exportedAt: string,
): Uint8Array<ArrayBuffer> {
  const manifest = parse(AgentTeamPackageManifestSchema, {
    format: AGENT_TEAM_PACKAGE_FORMAT,
    version: AGENT_TEAM_PACKAGE_VERSION,
    exportedAt,
    team,
  });
  const bytes = utf8Encode(`${JSON.stringify(manifest, null, 2)}\n`);
  if (bytes.length > MANIFEST_MAX_BYTES) {
    throw new QuillmereError("configuration", "智能体团队配置超过 4 MB 上限。");
  }
  return createZip([{ name: MANIFEST_NAME, bytes }]);
}

export function readAgentTeamPackage(bytes: Uint8Array): AgentTeamProfile {
  try {
    if (bytes.length > AGENT_TEAM_PACKAGE_MAX_BYTES) throw new Error("Package too large");
    const text = utf8Decode(readOnlyZipEntry(bytes, MANIFEST_NAME, MANIFEST_MAX_BYTES));
    return parse(AgentTeamPackageManifestSchema, JSON.parse(text)).team;
  } catch (cause) {
    throw new QuillmereError(
      "configuration",
      "智能体团队压缩包无效、已损坏或超过限制（压缩包 5 MB，配置 4 MB）。",
      { cause },
    );
  }
}

export function agentTeamPackageName(teamName: string): string {
  const safeName = [...teamName]
    .map((character) => (character < " " || '<>:/\\|?*"'.includes(character) ? "_" : character))
    .join("")
    .replace(/[. ]+$/, "")
    .trim();
  const baseName = textStart(safeName, AGENT_TEAM_PROFILE_NAME_MAX_LENGTH) || "智能体团队";
  return baseName + AGENT_TEAM_PACKAGE_EXTENSION;
}
