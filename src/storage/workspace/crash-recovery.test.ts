import { expect } from "vitest";
import { CRASH_SCENARIOS, expectedOf, foundOn } from "../../../tests/support/disk/crash-scenarios";
import { testEveryFault } from "../../../tests/support/disk/faults";

for (const [name, scenario] of Object.entries(CRASH_SCENARIOS)) {
  testEveryFault(`${name} is applied fully or not at all, and leaves nothing behind`, {
    ...scenario,
    async after(device, confirmed) {
      const found = await foundOn(device);
      expect(found).toMatchObject(expectedOf(scenario, found, confirmed));
    },
  });
}
