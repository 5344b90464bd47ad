import { afterEach, beforeEach } from "@jest/globals";
import {
  type OfficialService,
  startOfficialService,
} from "../../../preview/official-service/server";

/**
 * Configures the app for a new stand-in in each test, and gives the function that returns it.
 * The test file also needs `jest.mock("expo/fetch", () => require("./support/native-fetch"))`.
 */
export function officialServiceForEachTest(): () => OfficialService {
  let service: OfficialService;
  beforeEach(async () => {
    service = await startOfficialService();
    process.env.QUILLMERE_SERVICE_URL = service.origin;
    process.env.QUILLMERE_PUBLIC_DATA_TOKEN = service.settings.publicDataToken;
  });
  afterEach(() => {
    delete process.env.QUILLMERE_SERVICE_URL;
    delete process.env.QUILLMERE_PUBLIC_DATA_TOKEN;
    return service.close();
  });
  return () => service;
}
