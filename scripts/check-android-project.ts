// Generates the Android project in a temporary folder and checks its permissions, its backup rules
// and that it links our own native modules.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

const NEEDED_PERMISSIONS = [
  "android.permission.CAMERA",
  "android.permission.FOREGROUND_SERVICE",
  "android.permission.FOREGROUND_SERVICE_DATA_SYNC",
  "android.permission.INTERNET",
  "android.permission.POST_NOTIFICATIONS",
  "android.permission.WAKE_LOCK",
];

interface LinkedProject {
  readonly name: string;
  readonly sourceDir: string;
  readonly modules: readonly { readonly classifier: string }[];
  readonly packages: readonly string[];
}

const project = fs.mkdtempSync(join(tmpdir(), "quillmere-android-"));
try {
  prebuild();
  const linked = linkedProjects();
  checkPermissions(linked);
  checkBackgroundService(linkedModule(linked, "agent-execution", "QuillmereAgentExecution"));
  linkedModule(linked, "jpeg-writer", "QuillmereJpegWriter");
  linkedModule(linked, "file-flusher", "QuillmereFileFlusher");
  checkSendOnce(linked);
  checkBackupRules();
  checkSigning();
  console.log("The Android project has the expected permissions, modules and backup rules.");
} finally {
  fs.rmSync(project, { recursive: true });
}

function prebuild(): void {
  for (const entry of [
    "package.json",
    "app.json",
    "app.config.js",
    "assets",
    "modules",
    "plugins",
  ]) {
    fs.cpSync(entry, join(project, entry), { recursive: true });
  }
  fs.symlinkSync(resolve("node_modules"), join(project, "node_modules"), "junction");
  const expo = resolve("node_modules/expo/bin/cli");
  execFileSync(process.execPath, [expo, "prebuild", "-p", "android", "--no-install"], {
    cwd: project,
    env: { ...process.env, CI: "1", EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
  });
}

/** The debug key of the template is public. */
function checkSigning(): void {
  const gradle = fs.readFileSync(join(project, "android/app/build.gradle"), "utf8");
  const [, release] = gradle.split(/\n\s*release \{/);
  assert(release && !release.includes("signingConfigs.debug"));
}

/** Asks Expo's autolinking what to build, as the generated settings.gradle does. */
function linkedProjects(): LinkedProject[] {
  const settings = fs.readFileSync(join(project, "android/settings.gradle"), "utf8");
  assert.match(settings, /expoAutolinking\.useExpoModules\(\)/);
  const autolinking = resolve("node_modules/expo/bin/autolinking");
  const answer = execFileSync(process.execPath, [autolinking, "resolve", "-p", "android", "-j"], {
    cwd: project,
    encoding: "utf8",
  });
  const { modules }: { modules: { projects?: LinkedProject[] }[] } = JSON.parse(answer);
  return modules.flatMap(({ projects = [] }) => projects);
}

/** Gradle merges the libraries' manifests into ours, so their permissions count too. */
function checkPermissions(linked: readonly LinkedProject[]): void {
  const { packages } = JSON.parse(fs.readFileSync("package-lock.json", "utf8"));
  const libraries = Object.keys(packages)
    .filter((folder) => folder.startsWith("node_modules"))
    .map((folder) => join(folder, "android"))
    .concat(linked.map(({ sourceDir }) => sourceDir))
    .map((folder) => join(folder, "src/main/AndroidManifest.xml"))
    .filter((file) => fs.existsSync(file))
    .map((file) => fs.readFileSync(file, "utf8"));
  const manifests = [generated("AndroidManifest.xml"), ...libraries].join("");
  const tags = manifests.match(/<uses-permission[^>]*>/g) ?? [];
  const nameOf = (tag: string) => /android:name="([^"]+)"/.exec(tag)?.[1];
  const removed = tags.filter((tag) => tag.includes('tools:node="remove"')).map(nameOf);
  const asked = new Set(tags.map(nameOf).filter((name) => !removed.includes(name)));
  assert.deepEqual([...asked].sort(), NEEDED_PERMISSIONS);
}

/** Finds a module of ours, and checks that its class has the name that the script asks for. */
function linkedModule(linked: readonly LinkedProject[], folder: string, nativeName: string) {
  const ours = linked.find(({ name }) => name === folder);
  assert.ok(ours, `modules/${folder} is not linked.`);
  assert.match(
    kotlinOf(ours, ours.modules[0]?.classifier),
    new RegExp(`Name\\("${nativeName}"\\)`),
  );
  return ours;
}

function checkBackgroundService(ours: LinkedProject): void {
  const [service = ""] = /<service[^>]*>/.exec(sourceOf(ours, "AndroidManifest.xml")) ?? [];
  assert.match(service, /android:exported="false"/);
  assert.match(service, /android:foregroundServiceType="dataSync"/);
  assert.match(kotlinOf(ours, /android:name="([^"]+)"/.exec(service)?.[1]), /: Service\(\)/);
}

/** The script never calls this module, so nothing else would notice that it is missing. */
function checkSendOnce(linked: readonly LinkedProject[]): void {
  const ours = linked.find(({ name }) => name === "send-once");
  assert.ok(ours, "modules/send-once is not linked.");
  assert.deepEqual(ours.packages, ["app.quillmere.http.SendOncePackage"]);
  const interceptor = kotlinOf(ours, "app.quillmere.http.SendOnceInterceptor");
  const [, header] = /SEND_ONCE_HEADER = ("[^"]+")/.exec(interceptor) ?? [];
  const script = fs.readFileSync("src/platform/phone/fetch.ts", "utf8");
  assert.ok(header && script.includes(header), "The script and the module name different headers.");
}

function kotlinOf(ours: LinkedProject, className = ""): string {
  return sourceOf(ours, `java/${className.replaceAll(".", "/")}.kt`);
}

function sourceOf({ sourceDir }: LinkedProject, path: string): string {
  return fs.readFileSync(join(sourceDir, "src/main", path), "utf8");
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
