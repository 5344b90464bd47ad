import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { startPreviewHost } from "../host";
import { startOfficialService } from "../official-service/server";
import { startWebSearchServer } from "../web-search-server";
import { startWebDavServer, type WebDavServer } from "../webdav-server";
import { DEMO_ACCOUNT, DEMO_SITE_KEYS, fillOfficialService } from "./content";

interface DemoOptions {
  /** The folder of the browser build. */
  readonly site: string;
  /** The app's. The stand-ins take the next two, since the app stores their addresses. 0 for any. */
  readonly port: number;
  /** Where the community and the WebDAV server keep their data. */
  readonly dataFolder: string;
  print(text: string): void;
}

/** Starts the ordinary app with a stand-in for every outside service, and prints how to try them. */
export async function startDemo({ site, port, dataFolder, print }: DemoOptions) {
  await mkdir(dataFolder, { recursive: true });
  const service = await startOfficialService({
    port: port && port + 1,
    autoApprove: true,
    dataFile: join(dataFolder, "community.json"),
    onEmailCode: (email, code) => print(`The code for ${email}: ${code}`),
  });
  fillOfficialService(service);
  const webDav = await startWebDavServer({ port: port && port + 2, dataFolder });
  const search = await startWebSearchServer();
  const host = await startPreviewHost(site, port, search.reroute, service.settings);
  print(instructions(host.address, webDav));
  return {
    address: host.address,
    close: () => Promise.all([host, search, webDav, service].map((server) => server.close())),
  };
}

function instructions(address: string, webDav: WebDavServer): string {
  return `Quillmere demo: ${address}
Its works are its own, and every service is a stand-in on this machine.
Everything starts from the menu at the top left; 设置 is the gear at its foot.

A proposal   设置 → 免费模型: switch on 演示脚本. Create a work and send any message.
             The script reads the open document and proposes one more paragraph.
Community    更多功能 → 技能广场: sign in as ${DEMO_ACCOUNT.username}, password ${DEMO_ACCOUNT.password}.
             If you register instead, the e-mail code is printed here.
Site key     设置 → 官方小站模型: ${DEMO_SITE_KEYS.main}, and for 增加额度: ${DEMO_SITE_KEYS.topUp}
Web search   设置 → 联网搜索: the key sk-demo. Switch on 联网 in the chat and send: 搜索 灯塔
Sync         更多功能 → 双端同步 → 其他 WebDAV, and type
               服务器地址  ${webDav.endpoint}
               账号        ${webDav.username}
               应用密码    ${webDav.password}
             A private window at the same address is a second device.`;
}
