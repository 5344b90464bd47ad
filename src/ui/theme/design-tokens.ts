/*
 * Holds the constants of the app's look, from colours to text styles. The type of a palette is
 * derived from the keys of the light one and then imposed on the dark one, so a colour added to
 * just one of them fails to compile. Colours alone vary with the theme and have to be read through
 * it; the other values are fixed, and any module can import them directly.
 */
import type { TextStyle, ViewStyle } from "react-native";

/** Every colour of the app by its role; both palettes hold the same keys. */
export type ThemeColors = Readonly<Record<keyof typeof lightColors, string>>;

/**
 * `themedStyles` caches by the identity of the palette object, so pass this object on as it is: a
 * copy would miss the cache, and a changed colour would not reach sheets already built.
 */
export const lightColors = {
  canvas: "#FFFFFF",
  surface: "#FBFBFB",
  surfaceMuted: "#F5F5F5",
  surfaceHover: "#ECECEC",
  surfaceSelected: "#E4E4E4",
  /** The chosen one of several on `surfaceMuted`. */
  raised: "#FFFFFF",
  ink: "#1A1C1F",
  muted: "#666769",
  faint: "#8D8E8F",
  border: "#DFDFE0",
  borderSoft: "#EEEEEE",
  primary: "#339CFF",
  primaryPressed: "#2489E8",
  onPrimary: "#FFFFFF",
  primarySoft: "rgba(51, 156, 255, 0.12)",
  primaryBorder: "#A5C8EB",
  searchMatch: "rgba(51, 156, 255, 0.24)",
  searchMatchActive: "rgba(51, 156, 255, 0.52)",
  neutralSolid: "#292C30",
  onNeutral: "#FFFFFF",
  danger: "#A94F47",
  dangerSoft: "#F8EAE8",
  warning: "#C28B35",
  warningSoft: "#FFF7E8",
  success: "#40845A",
  successSoft: "#EDF6F0",
  info: "#339CFF",
  infoSoft: "rgba(51, 156, 255, 0.12)",
  backdrop: "rgba(26, 28, 31, 0.34)",
  userBubble: "#F5F5F5",
  assistantBubble: "transparent",
};

/**
 * The soft fills of the status colours are the colours themselves at low opacity, so they blend
 * with the surface beneath. `danger` #E0978F is 224, 151, 143, the same numbers as in
 * `dangerSoft`; change the two together. `raised` equals `surfaceSelected` here but not in the
 * light palette, so they can't stand in for each other.
 */
export const darkColors: ThemeColors = {
  canvas: "#17191C",
  surface: "#232528",
  surfaceMuted: "#2B2D30",
  surfaceHover: "#36383B",
  surfaceSelected: "#434548",
  raised: "#434548",
  ink: "#F3F4F6",
  muted: "#B5B7B9",
  faint: "#898B8D",
  border: "#434548",
  borderSoft: "#343538",
  primary: "#5EACFF",
  primaryPressed: "#84BFFF",
  onPrimary: "#17191C",
  primarySoft: "rgba(94, 172, 255, 0.18)",
  primaryBorder: "#4C6887",
  searchMatch: "rgba(94, 172, 255, 0.24)",
  searchMatchActive: "rgba(94, 172, 255, 0.52)",
  neutralSolid: "#F3F4F6",
  onNeutral: "#17191C",
  danger: "#E0978F",
  dangerSoft: "rgba(224, 151, 143, 0.15)",
  warning: "#D5A653",
  warningSoft: "rgba(213, 166, 83, 0.14)",
  success: "#77BE90",
  successSoft: "rgba(119, 190, 144, 0.14)",
  info: "#5EACFF",
  infoSoft: "rgba(94, 172, 255, 0.18)",
  backdrop: "rgba(0, 0, 0, 0.58)",
  userBubble: "#2B2D30",
  assistantBubble: "transparent",
};

/**
 * `xs` and `sm` are both 8, so telling them apart by eye is no test of which one a layout uses.
 */
export const spacing = { xxs: 4, xs: 8, sm: 8, md: 12, lg: 16, xl: 20, xxl: 24, xxxl: 32 } as const;

/**
 * `round` is far more than half the height of an ordinary control, which gives it fully rounded
 * ends.
 */
export const radii = {
  xs: 7,
  sm: 8,
  md: 10,
  lg: 12,
  xl: 12,
  bubble: 19,
  composer: 21,
  round: 999,
} as const;

/**
 * An `iconButton` of 32 falls 12 short of `minimumTouchTarget`, so it takes 6 more on each side to
 * reach 44.
 */
export const control = {
  minimumTouchTarget: 44,
  compactHeight: 34,
  inputHeight: 48,
  iconButton: 32,
  sendButton: 34,
} as const;

/** A page's column: the whole width of a phone, and centred in a wide window. */
export const pageWidth = { width: "100%", maxWidth: 720, alignSelf: "center" } as const;

export const fontFamilies = { ui: "sans-serif", editor: "serif", code: "monospace" } as const;

/**
 * `satisfies` checks each entry as a text style but keeps the literal types, so that a weight
 * stays "600" and doesn't widen to string when it is spread into a style sheet.
 */
export const typography = {
  display: { fontSize: 22, lineHeight: 28, fontWeight: "700", letterSpacing: -0.45 },
  title: { fontSize: 17, lineHeight: 22, fontWeight: "600", letterSpacing: -0.2 },
  heading: { fontSize: 15, lineHeight: 21, fontWeight: "600" },
  body: { fontSize: 14, lineHeight: 25, fontWeight: "400" },
  treePrimary: { fontSize: 14, lineHeight: 20, fontWeight: "600" },
  caption: { fontSize: 12, lineHeight: 17, fontWeight: "500" },
  composerControl: { fontSize: 11, lineHeight: 16, fontWeight: "400" },
  micro: { fontSize: 11, lineHeight: 15, fontWeight: "600", letterSpacing: 0.2 },
} as const satisfies Record<string, TextStyle>;

export const shadows = { composer: { elevation: 3 } } as const satisfies Record<string, ViewStyle>;
