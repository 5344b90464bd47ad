import { QuillmereError } from "@/domain/core/app-error";
import { utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import type { Platform } from "@/platform/platform";
import { AGENT_TEAM_PACKAGE_EXTENSION, AGENT_TEAM_PACKAGE_MAX_BYTES } from "./format";

export interface AgentTeamPackageFiles {
  /** Null when the author cancels. */
  pick(): Promise<Uint8Array | null>;
  save(fileName: string, bytes: Uint8Array<ArrayBuffer>): Promise<void>;
}

const MEDIA_TYPES = ["application/zip", "application/x-zip-compressed", "application/octet-stream"];

/** Android's limit. A team name of 79 Chinese characters is beyond it. */
const FILE_NAME_MAX_BYTES = 255;

export class PlatformAgentTeamPackageFiles implements AgentTeamPackageFiles {
  constructor(private readonly platform: Pick<Platform, "pickers" | "sharing">) {}

  async pick(): Promise<Uint8Array | null> {
    const file = await this.platform.pickers.pickFile(MEDIA_TYPES).catch(unreadable);
    if (!file) return null;
    if ((file.size ?? 0) > AGENT_TEAM_PACKAGE_MAX_BYTES) {
      throw new QuillmereError("configuration", "智能体团队压缩包超过 5 MB 上限。");
    }
    return file.bytes().catch(unreadable);
  }

  async save(fileName: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    const { sharing } = this.platform;
    if (!(await sharing.isAvailable())) {
      throw new QuillmereError("configuration", "当前设备无法打开文件分享，请稍后重试。");
    }
    await sharing.shareFile({
      name: fittingFileName(fileName),
      bytes,
      mediaType: "application/zip",
      typeIdentifier: "public.zip-archive",
      dialogTitle: "导出智能体团队",
      temporaryFolderPrefix: "team-export-",
    });
  }
}

function unreadable(cause: unknown): never {
  throw new QuillmereError("storage", "未能读取所选团队包。", { cause });
}

function fittingFileName(fileName: string): string {
  let baseName = fileName.slice(0, -AGENT_TEAM_PACKAGE_EXTENSION.length);
  while (utf8Encode(baseName + AGENT_TEAM_PACKAGE_EXTENSION).length > FILE_NAME_MAX_BYTES) {
    baseName = textStart(baseName, baseName.length - 1);
  }
  return baseName + AGENT_TEAM_PACKAGE_EXTENSION;
}
