import { serializeJson } from "@/domain/core/text/json-text";
import { addModelUsage, emptyModelUsageLedger } from "@/domain/models/usage-ledger";
import { memoryPlatform } from "@/platform/memory/platform";
import { FileModelUsageLedger, MODEL_USAGE_FILE_NAME } from "@/storage/models/usage-ledger";
import { usageRecord } from "../tests/support/models/configs";
import { storageOn } from "../tests/support/storage/files";
import type { Bench } from "./run";

/** Three years at six rows a day. */
const ROWS = 6500;
const DAY_MS = 86_400_000;

/** Every model call of a run reads and rewrites the whole ledger. */
const modelUsage: Bench = async (compare) => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { backend, writer } = storageOn(device);
  const records = Array.from({ length: ROWS }, (_, n) =>
    usageRecord(`old-${n}`, { occurredAt: new Date(n * DAY_MS).toISOString() }),
  );
  await backend.write(
    MODEL_USAGE_FILE_NAME,
    serializeJson(records.reduce(addModelUsage, emptyModelUsageLedger())),
  );
  const ledger = new FileModelUsageLedger({ backend, writer, now: () => new Date().toISOString() });

  let calls = 0;
  await compare({
    what: "record a model call in a ledger of 6,500 rows",
    ours: ["ledger", () => ledger.record(usageRecord(`new-${++calls}`))],
    beside: [
      "reading and writing its text",
      async () =>
        writer.write(
          "copy.json",
          serializeJson(JSON.parse(await backend.read(MODEL_USAGE_FILE_NAME))),
        ),
    ],
  });
};

export default modelUsage;
