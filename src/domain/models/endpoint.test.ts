import { expect, test } from "vitest";
import { classifyModelEndpoint, isLanModelEndpoint } from "./endpoint";

// 172.15 and 172.32 lie just outside the private range that runs from 172.16 to 172.31.
test.each([
  ["invalid", false, ["", "api.example.com/v1", "http://[fe80::1%25eth0]/"]],
  [
    "loopback",
    false,
    [" http://localhost:11434 ", "https://a.LOCALHOST", "http://127.8.0.3", "https://[::1]:8443"],
  ],
  ["remote", false, ["https://nas", "https://192.168.1.20", "https://[::ffff:127.0.0.1]"]],
  [
    "cleartext",
    true,
    [
      ...["192.168.1.20:8080/v1", "10.0.0.2", "172.16.0.1", "172.31.0.1", "169.254.10.10"],
      ...["nas", "printer.local", "[fe80::1]", "[fd00::1]", "[fc00:1:2:3:4:5:6:7]"],
    ].map((host) => `http://${host}`),
  ],
  [
    "cleartext",
    false,
    [
      ...["8.8.8.8", "172.32.0.1", "172.15.0.1", "0.0.0.0", "[2001:db8::1]", "[fec0::1]"],
      ...[".local", "a..b.local", "nas.fritz.box", "notlocalhost.com"],
    ].map((host) => `http://${host}`),
  ],
])("addresses that are %s (on a local network: %s)", (kind, isLan, urls) => {
  // Each address stays in the compared value, so a failure names it.
  expect(urls.map((url) => [url, classifyModelEndpoint(url), isLanModelEndpoint(url)])).toEqual(
    urls.map((url) => [url, kind, isLan]),
  );
});
