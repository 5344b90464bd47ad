import { buildSite } from "./build";
import { startPreviewHost } from "./host";
import { serviceSettingsFromEnvironment } from "./service-settings";
import { startWebSearchServer } from "./web-search-server";

const port = Number(process.env.PORT || 8480);
try {
  const search = process.env.WEB_SEARCH === "stand-in" ? await startWebSearchServer() : undefined;
  const { address } = await startPreviewHost(
    await buildSite(),
    port,
    search?.reroute,
    serviceSettingsFromEnvironment(),
  );
  console.log(`Quillmere: ${address}`);
} catch (error) {
  const taken = error instanceof Error && "code" in error && error.code === "EADDRINUSE";
  console.error(
    taken ? `Port ${port} is taken. Choose another: PORT=8481 npm start` : String(error),
  );
  process.exitCode = 1;
}
