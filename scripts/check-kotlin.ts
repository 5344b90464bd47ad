// Compiles the Kotlin in modules/ without the Android SDK: against stubs of Android and the sources
// of Expo and React Native. Those sources don't compile against the stubs, so only errors in our
// own files count, and nothing is produced that could be run.
import assert from "node:assert/strict";
import { execSync, spawnSync } from "node:child_process";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";
import { writeAndroidStubs } from "./android-stubs";

/** 140 MB that only this check needs, so they are no dependencies of the project. */
const TOOLS = { "kotlin-compiler": "2.4.20", "@nativescript/types-android": "9.1.1" };
const TOOLS_FOLDER = resolve("node_modules/.cache/kotlin-tools");
/** The version that React Native's Gradle build uses. */
const LANGUAGE_VERSION = "2.1";

const REACT_NATIVE = "node_modules/react-native/ReactAndroid/src/main/java";
const LIBRARY_SOURCES = [
  "node_modules/expo-modules-core/android/src/main/java",
  "node_modules/expo-modules-core/android/src/withoutCompose",
  `${REACT_NATIVE}/com/facebook/react/bridge`,
  `${REACT_NATIVE}/com/facebook/react/jstasks`,
  `${REACT_NATIVE}/com/facebook/react/modules/network/OkHttpClientFactory.kt`,
  `${REACT_NATIVE}/com/facebook/react/modules/network/OkHttpClientProvider.kt`,
  "scripts/okhttp-stubs",
];

installJava();
installTools();
const scratch = fs.mkdtempSync(join(tmpdir(), "quillmere-kotlin-"));
try {
  const output = compile();
  const errors = output.split("\n").filter((line) => line.includes(": error: "));
  const ours = errors.filter((line) => line.startsWith(`modules${sep}`));
  if (ours.length > 0) {
    console.error(ours.join("\n"));
    process.exitCode = 1;
  } else {
    assert.ok(
      errors.some((line) => line.includes("Canary.kt")),
      `The compiler stopped before it checked types:\n${output.slice(0, 4000)}`,
    );
    console.log("The Kotlin in modules/ compiles.");
  }
} finally {
  fs.rmSync(scratch, { recursive: true });
}

function installJava(): void {
  const hasJava = () => spawnSync("java", ["-version"]).status === 0;
  if (!hasJava() && process.getuid?.() === 0 && process.platform === "linux") {
    console.log("Installing a JDK…");
    execSync("apt-get update -q && apt-get install -q -y default-jdk-headless", {
      stdio: ["ignore", "inherit", "inherit"],
    });
  }
  assert.ok(hasJava(), "Install a JDK, version 17 or later, and put `java` on the PATH.");
}

function installTools(): void {
  const manifest = JSON.stringify({ private: true, dependencies: TOOLS });
  const installed = join(TOOLS_FOLDER, "installed.json");
  if (fs.existsSync(installed) && fs.readFileSync(installed, "utf8") === manifest) return;
  console.log("Installing the Kotlin compiler…");
  fs.mkdirSync(TOOLS_FOLDER, { recursive: true });
  fs.writeFileSync(join(TOOLS_FOLDER, "package.json"), manifest);
  execSync("npm install --prefix . --ignore-scripts --no-package-lock --no-audit --no-fund", {
    cwd: TOOLS_FOLDER,
    stdio: "inherit",
  });
  fs.writeFileSync(installed, manifest);
}

/** Returns the compiler's messages. */
function compile(): string {
  const tool = (path: string) => join(TOOLS_FOLDER, "node_modules", path);
  const typings = tool("@nativescript/types-android/lib/android/android-platform-37.d.ts");
  writeAndroidStubs(typings, scratch);
  // The exit code is always a failure. This deliberate error tells a clean result from a crash.
  fs.writeFileSync(join(scratch, "Canary.kt"), 'val canary: Int = "text"\n');
  const { stderr } = spawnSync(
    "java",
    [
      [
        "-Xmx2g",
        "-XX:TieredStopAtLevel=1",
        "-XX:+UseSerialGC",
        "-cp",
        tool("kotlin-compiler/lib/kotlin-compiler.jar"),
      ],
      ["org.jetbrains.kotlin.cli.jvm.K2JVMCompiler", "-language-version", LANGUAGE_VERSION],
      ["-classpath", tool("kotlin-compiler/lib/kotlinx-coroutines-core-jvm.jar")],
      [`-Xjava-source-roots=${REACT_NATIVE}`],
      ["-nowarn", "-d", join(scratch, "classes"), "modules", scratch, ...LIBRARY_SOURCES],
    ].flat(),
    { encoding: "utf8", maxBuffer: 2 ** 28 },
  );
  return stderr;
}
