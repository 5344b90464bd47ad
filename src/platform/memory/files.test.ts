import { testTransactionalFiles } from "../../../tests/support/device-contract";
import { MemoryDisk, MemoryFiles } from "./files";

testTransactionalFiles("in memory", async (room) => {
  const disk = new MemoryDisk(room);
  return {
    files: filesOn(disk),
    killAndRestart: async () => filesOn(disk.afterPowerCut()),
  };
});

function filesOn(disk: MemoryDisk): MemoryFiles {
  const files = new MemoryFiles(disk);
  files.claim();
  return files;
}
