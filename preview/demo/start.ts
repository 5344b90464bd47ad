import { join } from "node:path";
import { buildSite } from "../build";
import { startDemo } from "./servers";

// Not the port of `npm start`: the browser keeps works by address.
const port = Number(process.env.PORT || 8500);
const dataFolder = join(import.meta.dirname, "../../.demo");
try {
  await startDemo({ site: await buildSite(), port, dataFolder, print: console.log });
} catch (error) {
  const taken = error instanceof Error && "code" in error && error.code === "EADDRINUSE";
  const advice = `One of the ports ${port} to ${port + 2} is taken. Try: PORT=8510 npm run demo`;
  console.error(taken ? advice : String(error));
  process.exit(1); // the servers that did start would keep the process alive
}
