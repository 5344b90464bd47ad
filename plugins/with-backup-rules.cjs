// Works go along in a phone-to-phone transfer and stay out of the cloud backup. Secrets lie in the
// shared preferences, which go into neither: once a rule includes something, all else is left out.
const { mkdir, writeFile } = require("node:fs/promises");
const { join } = require("node:path");
const { AndroidConfig, withAndroidManifest, withDangerousMod } = require("expo/config-plugins");

const DOMAINS = ["root", "file", "database", "sharedpref", "external"];

const RULES = {
  // Android 12 and later. An empty <cloud-backup> would back up everything.
  "xml/data_extraction_rules.xml": `<data-extraction-rules>
  <cloud-backup>
${DOMAINS.map((domain) => `    <exclude domain="${domain}" path="." />`).join("\n")}
  </cloud-backup>
  <device-transfer>
    <include domain="file" path="." />
  </device-transfer>
</data-extraction-rules>`,
  // Android 9 to 11. Earlier versions cannot tell a transfer from a backup and get the rules below.
  "xml-v28/backup_rules.xml": `<full-backup-content>
  <include domain="file" path="." requireFlags="deviceToDeviceTransfer" />
</full-backup-content>`,
  "xml/backup_rules.xml": `<full-backup-content>
${DOMAINS.map((domain) => `  <exclude domain="${domain}" path="." />`).join("\n")}
</full-backup-content>`,
};

module.exports = (config) => withRuleFiles(withRulesInManifest(config));

function withRulesInManifest(config) {
  return withAndroidManifest(config, (mod) => {
    Object.assign(AndroidConfig.Manifest.getMainApplicationOrThrow(mod.modResults).$, {
      "android:allowBackup": "true", // false would stop transfers too, up to Android 11
      "android:fullBackupContent": "@xml/backup_rules",
      "android:dataExtractionRules": "@xml/data_extraction_rules",
    });
    return mod;
  });
}

function withRuleFiles(config) {
  return withDangerousMod(config, [
    "android",
    async (mod) => {
      for (const [path, rules] of Object.entries(RULES)) {
        const file = join(mod.modRequest.platformProjectRoot, "app/src/main/res", path);
        await mkdir(join(file, ".."), { recursive: true });
        await writeFile(file, `<?xml version="1.0" encoding="utf-8"?>\n${rules}\n`);
      }
      return mod;
    },
  ]);
}
