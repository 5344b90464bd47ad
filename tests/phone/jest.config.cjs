const preset = require("jest-expo/android/jest-preset");

const SOURCE = "\\.[jt]sx?$";
const { caller } = preset.transform[SOURCE][1];
const babel = (reactCompiler) => [
  "babel-jest",
  {
    presets: [require.resolve("expo/internal/babel-preset")],
    plugins: ["@babel/plugin-transform-dynamic-import"], // in a build, Metro does this
    caller: { ...caller, supportsReactCompiler: reactCompiler },
  },
];
const { watchPlugins: _, ...android } = preset;

module.exports = {
  ...android,
  rootDir: "../..",
  roots: ["<rootDir>/src", "<rootDir>/tests/phone"],
  testMatch: ["<rootDir>/tests/phone/**/*.test.{ts,tsx}"],
  testTimeout: 180_000, // each start of the app loads all its modules anew
  // The app's own code goes through the React Compiler, as it does in a build.
  transform: {
    "/node_modules/.+\\.(mjs|[jt]sx?)$": babel(false),
    ...preset.transform,
    [SOURCE]: babel(true),
  },
  transformIgnorePatterns: preset.transformIgnorePatterns.map((pattern) =>
    pattern.replace(".pnpm|", ".pnpm|lucide-react-native|@shopify/flash-list|typebox|pdfjs-dist|"),
  ),
  moduleNameMapper: {
    ...preset.moduleNameMapper,
    "^vitest$": "<rootDir>/tests/phone/support/vitest.ts",
  },
  setupFiles: [
    ...preset.setupFiles,
    "react-native-gesture-handler/jestSetup",
    "<rootDir>/tests/phone/support/engine.ts",
    "<rootDir>/tests/phone/support/native-modules.ts",
  ],
};
