// Java stubs of Android's classes, made from NativeScript's typings, for compiling without the SDK.
// They know names and overloads, but no nullability, and every number is an int.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Add a class here when our Kotlin needs it. Members that mention any other class are left out. */
const STUBBED_CLASSES = [
  "android.R",
  "android.R.drawable",
  "android.app.Application",
  "android.app.Notification",
  "android.app.Notification.Action",
  "android.app.Notification.Action.Builder",
  "android.app.Notification.Builder",
  "android.app.NotificationChannel",
  "android.app.NotificationManager",
  "android.app.PendingIntent",
  "android.app.Service",
  "android.content.ComponentName",
  "android.content.Context",
  "android.content.ContextWrapper",
  "android.content.Intent",
  "android.content.pm.PackageManager",
  "android.graphics.Bitmap",
  "android.graphics.Bitmap.CompressFormat",
  "android.graphics.Bitmap.Config",
  "android.graphics.Canvas",
  "android.graphics.Color",
  "android.graphics.Matrix",
  "android.graphics.Paint",
  "android.graphics.drawable.Icon",
  "android.net.Uri",
  "android.os.BaseBundle",
  "android.os.Build",
  "android.os.Build.VERSION",
  "android.os.Build.VERSION_CODES",
  "android.os.Bundle",
  "android.os.IBinder",
  "android.os.PowerManager",
  "android.os.PowerManager.WakeLock",
  "android.util.Log",
];

const JAVA_TYPES: Readonly<Record<string, string>> = {
  void: "void",
  boolean: "boolean",
  number: "int",
  string: "String",
  any: "Object",
  "java.io.File": "java.io.File",
  "java.io.OutputStream": "java.io.OutputStream",
  "java.lang.Throwable": "Throwable",
};

interface AndroidClass {
  readonly name: string;
  /** Its package, or the class that it is nested in. */
  readonly owner: string;
  readonly base: string;
  readonly members: string[];
}

export function writeAndroidStubs(typingsFile: string, folder: string): void {
  const classes = readClasses(readFileSync(typingsFile, "utf8"));
  for (const outer of classes.filter(({ owner }) => !STUBBED_CLASSES.includes(owner))) {
    const file = join(folder, ...outer.owner.split("."), `${outer.name}.java`);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `package ${outer.owner};\npublic ${javaClass(outer, classes)}`);
  }
}

function readClasses(typings: string): AndroidClass[] {
  const classes: AndroidClass[] = [];
  const scopes: (string | AndroidClass)[] = [];
  for (const line of typings.split("\n").map((text) => text.trim())) {
    const scope = scopes.at(-1);
    const [, name, base = ""] =
      /^export (?:abstract )?(?:class|interface) (\w+)(?:.*? extends ([\w.]+))?.*\{$/.exec(line) ??
      [];
    if (name) {
      const found = { name, owner: scopes.join("."), base, members: [] };
      if (STUBBED_CLASSES.includes(`${found.owner}.${name}`)) classes.push(found);
      scopes.push(found);
    } else if (line.endsWith("{")) scopes.push(/(?:module|namespace) (\w+)/.exec(line)?.[1] ?? "");
    else if (line.startsWith("}")) scopes.pop();
    else if (typeof scope === "object") scope.members.push(line);
  }
  return classes;
}

function javaClass(declared: AndroidClass, classes: readonly AndroidClass[]): string {
  const { name, owner, base, members } = declared;
  // Keyed by signature, since overloads for long and float collapse into the one for int.
  const declarations = new Map(
    members
      .flatMap((member) => javaMethod(member, name) ?? javaField(member) ?? [])
      .map((java) => [/\w+\(.*\)/.exec(java)?.[0] ?? java, java]),
  );
  const nested = classes
    .filter((inner) => inner.owner === `${owner}.${name}`)
    .map((inner) => `public static ${javaClass(inner, classes)}`);
  const parent = STUBBED_CLASSES.includes(base) ? ` extends ${base}` : "";
  return [`class ${name}${parent} {`, ...declarations.values(), ...nested, "}\n"].join("\n");
}

function javaMethod(member: string, className: string): string | undefined {
  const match = /^(?:public )?(static )?(\w+)(?:<.*?>)?\((.*)\)(?:: (.*))?;$/.exec(member);
  if (!match) return undefined;
  const [, modifier = "", name, list, result] = match;
  const types = list
    ? list.split(/, (?=\w+\??:)/).map((p) => javaType(p.replace(/^.*?:/, "")))
    : [];
  if (types.includes(undefined)) return undefined;
  const parameters = types.map((type, index) => `${type} p${index}`).join(", ");
  if (!result) return `public ${className}(${parameters}) {}`;
  const type = javaType(result);
  return type && `public ${modifier}native ${type} ${name}(${parameters});`;
}

function javaField(member: string): string | undefined {
  const [, modifier = "", name, declared = ""] =
    /^public (static )?(?!class:)(\w+): (.*);$/.exec(member) ?? [];
  const type = javaType(declared);
  return type && `public ${modifier}${type} ${name};`;
}

function javaType(declared: string): string | undefined {
  const type = declared.replace(/ \| (null|undefined)/g, "").trim();
  if (/^-?\d+$/.test(type)) return "int";
  if (/^["']/.test(type)) return "String";
  if (type.startsWith("java.lang.Class")) return "Class<?>";
  return STUBBED_CLASSES.includes(type) ? type : JAVA_TYPES[type];
}
