// The template signs releases with a key that lies in a public package. Whoever has that could give
// an author an "update" that takes over the app's storage. Without a key, the build is unsigned.
const { withAppBuildGradle } = require("expo/config-plugins");

const DEBUG_SIGNED_RELEASE = /(\n\s*release \{[^}]*?)\n\s*signingConfig signingConfigs\.debug/;

module.exports = (config) =>
  withAppBuildGradle(config, (mod) => {
    mod.modResults.contents = mod.modResults.contents.replace(DEBUG_SIGNED_RELEASE, "$1");
    return mod;
  });
