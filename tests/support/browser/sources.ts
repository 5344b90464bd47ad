import { join } from "node:path";
import { createServer } from "vite";

/** Serves the source tree, so that a page can import single files without the app around them. */
export async function serveSources() {
  const root = join(import.meta.dirname, "../../..");
  const server = await createServer({
    configFile: false,
    root,
    logLevel: "error",
    resolve: { alias: { "@": join(root, "src") } },
    server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
    optimizeDeps: { noDiscovery: true, include: ["saxes"] }, // a CommonJS package
  });
  await server.listen();
  return {
    address: `http://localhost:${server.config.server.port}`,
    close: () => server.close(),
  };
}
