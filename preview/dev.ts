// `npm run dev`: Expo's development server, with hot reload, behind the host that has the relay.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { devServerSite } from "./dev-server-site";
import { startHost } from "./host";
import { serviceSettingsFromEnvironment } from "./service-settings";

// Not the port of `npm start`: the browser keeps works by address, and code that is half edited
// must not touch real ones.
const port = Number(process.env.PORT || 8490);
const metroPort = await freePort();
const host = await startHost(
  devServerSite(metroPort),
  port,
  undefined,
  serviceSettingsFromEnvironment(),
);

const { CI: _turnsOffWatching, ...env } = process.env;
const metro = spawn(
  process.execPath,
  ["node_modules/expo/bin/cli", "start", "--localhost", "--port", String(metroPort)],
  {
    env: { ...env, EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
    stdio: ["ignore", "inherit", "inherit"],
  },
);
metro.on("exit", (code) => process.exit(code ?? 0));
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => metro.kill());

while (!(await fetch(`http://localhost:${metroPort}/status`).catch(() => null))) await sleep(250);
console.log(`\nQuillmere, with hot reload and the relay: ${host.address}\n`);

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await once(server.close(), "close");
  return port;
}
