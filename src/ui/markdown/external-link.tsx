import { Linking, type StyleProp, Text, type TextStyle } from "react-native";

export interface ExternalLinkProps {
  readonly label: string;
  /** Known to be a web address. */
  readonly address: string;
  readonly style: StyleProp<TextStyle>;
}

/** A link within a text, opened in the device's browser. */
export function ExternalLink({ label, address, style }: ExternalLinkProps) {
  const open = () => {
    Linking.openURL(address).catch(() => {
      // No browser is there to open it: nothing happens, like with any dead link.
    });
  };
  return (
    <Text role="link" aria-label={`${label}，${address}`} style={style} onPress={open}>
      {label}
    </Text>
  );
}
