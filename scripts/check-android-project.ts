// Generates the Android project in a temporary folder and checks its permissions and backup rules.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

const NEEDED_PERMISSIONS = ["android.permission.INTERNET"];

const project = fs.mkdtempSync(join(tmpdir(), "quillmere-android-"));
try {
  prebuild();
  checkPermissions();
  checkBackupRules();
  console.log("The Android project has the expected permissions and backup rules.");
} finally {
  fs.rmSync(project, { recursive: true });
}

function prebuild(): void {
  for (const entry of ["package.json", "app.json", "assets", "plugins"]) {
    fs.cpSync(entry, join(project, entry), { recursive: true });
  }
  fs.symlinkSync(resolve("node_modules"), join(project, "node_modules"), "junction");
  const expo = resolve("node_modules/expo/bin/cli");
  execFileSync(process.execPath, [expo, "prebuild", "-p", "android", "--no-install"], {
    cwd: project,
    env: { ...process.env, CI: "1", EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
  });
}

/** Gradle merges the libraries' manifests into ours, so their permissions count too. */
function checkPermissions(): void {
  const { packages } = JSON.parse(fs.readFileSync("package-lock.json", "utf8"));
  const libraries = Object.keys(packages)
    .map((folder) => join(folder, "android/src/main/AndroidManifest.xml"))
    .filter((file) => file.startsWith("node_modules") && fs.existsSync(file))
    .map((file) => fs.readFileSync(file, "utf8"));
  const manifests = [generated("AndroidManifest.xml"), ...libraries].join("");
  const tags = manifests.match(/<uses-permission[^>]*>/g) ?? [];
  const nameOf = (tag: string) => /android:name="([^"]+)"/.exec(tag)?.[1];
  const removed = tags.filter((tag) => tag.includes('tools:node="remove"')).map(nameOf);
  const asked = new Set(tags.map(nameOf).filter((name) => !removed.includes(name)));
  assert.deepEqual([...asked].sort(), NEEDED_PERMISSIONS);
}

function checkBackupRules(): void {
  const manifest = generated("AndroidManifest.xml");
  assert.match(manifest, /android:allowBackup="true"/);
  assert.match(manifest, /android:fullBackupContent="@xml\/backup_rules"/);
  assert.match(manifest, /android:dataExtractionRules="@xml\/data_extraction_rules"/);

  const includes = (rules: string) => rules.match(/<include[^>]*>/g) ?? [];
  const [cloud = "", transfer = ""] = generated("res/xml/data_extraction_rules.xml").split(
    "<device-transfer>",
  );
  for (const rules of [cloud, generated("res/xml/backup_rules.xml")]) {
    assert.deepEqual(includes(rules), []);
    assert.match(rules, /<exclude domain="file" path="\."/);
    assert.match(rules, /<exclude domain="sharedpref" path="\."/);
  }
  assert.deepEqual(includes(transfer), ['<include domain="file" path="." />']);
  assert.deepEqual(includes(generated("res/xml-v28/backup_rules.xml")), [
    '<include domain="file" path="." requireFlags="deviceToDeviceTransfer" />',
  ]);
}

function generated(path: string): string {
  return fs.readFileSync(join(project, "android/app/src/main", path), "utf8");
}
