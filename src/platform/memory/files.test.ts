/*
 * Runs the shared device contract against the in-memory platform, claiming the disk first, since
 * unclaimed files throw on use.
 */
import {
  testBinaryFiles,
  testDigests,
  testTransactionalFiles,
} from "../../../tests/support/disk/device-contract";
import { MemoryDisk, MemoryFiles } from "./files";
import { memoryPlatform } from "./platform";

testDigests("in memory", async () => memoryPlatform().digests);

testBinaryFiles("in memory", async () => {
  const platform = memoryPlatform();
  await platform.claimWorkspace();
  return platform;
});

testTransactionalFiles("in memory", async (capacity) => {
  const disk = new MemoryDisk(capacity);
  return {
    files: filesOn(disk),
    // The copied disk has no owner yet, so new files can claim it.
    killAndRestart: async () => filesOn(disk.afterPowerCut()),
  };
});

function filesOn(disk: MemoryDisk): MemoryFiles {
  const files = new MemoryFiles(disk);
  files.claim();
  return files;
}
