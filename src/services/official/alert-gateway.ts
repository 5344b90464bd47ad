import { QuillmereError } from "@/domain/core/app-error";
import { APP_ALERTS_FAILED, type AppAlerts, parseAppAlerts } from "@/domain/official/alerts";
import type { HttpFetch } from "@/platform/platform";
import type { OfficialAccess } from "./access";
import { readManagedJson } from "./read-json";

/** Loads the announcements and the numbers of the latest versions. */
export class HttpAppAlertGateway {
  constructor(
    private readonly access: OfficialAccess,
    private readonly fetcher: HttpFetch,
  ) {}

  async load(): Promise<AppAlerts> {
    const { baseUrl, publicDataHeaders } = this.access;
    if (baseUrl === "") throw new QuillmereError("configuration", "当前环境未配置官方公告服务。");
    try {
      const url = `${baseUrl}/quillmere/v1/ALERT.json`;
      return parseAppAlerts(await readManagedJson(url, publicDataHeaders, this.fetcher));
    } catch (cause) {
      throw new QuillmereError("network", APP_ALERTS_FAILED, { cause });
    }
  }
}
