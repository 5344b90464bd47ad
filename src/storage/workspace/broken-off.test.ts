/*
 * Registers one fault test per entry of DEEDS, which compares the state found on the device
 * afterwards with what that deed allows.
 */
import { expect } from "vitest";
import { DEEDS, expectedOf, foundOn } from "../../../tests/support/deeds";
import { testEveryFault } from "../../../tests/support/faults";

for (const [name, deed] of Object.entries(DEEDS)) {
  testEveryFault(`${name} is done or never began, and leaves nothing behind`, {
    ...deed,
    async after(device, confirmed) {
      const found = await foundOn(device);
      expect(found).toMatchObject(expectedOf(deed, found, confirmed));
    },
  });
}
