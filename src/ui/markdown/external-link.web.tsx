import { StyleSheet } from "react-native";
import type { ExternalLinkProps } from "./external-link";

/** The browser's own link: keys, the middle button and "copy address" work as everywhere. */
export function ExternalLink({ label, address, style }: ExternalLinkProps) {
  const { color, textDecorationLine } = StyleSheet.flatten(style);
  return (
    <a
      href={new URL(address).href} // as it was checked: "http:x" would lead into the app itself
      target="_blank"
      rel="noopener noreferrer"
      aria-label={`${label}，${address}`}
      style={{ color: String(color), textDecorationLine }}
    >
      {label}
    </a>
  );
}
