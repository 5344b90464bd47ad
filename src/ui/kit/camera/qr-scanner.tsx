import { Camera, CameraView } from "expo-camera";
import { useRef } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { prepareQrDecoder } from "./qr-decoder";

interface QrScannerProps {
  /** Called once, with the text of the first code in view. */
  readonly onCode: (text: string) => void;
  readonly style: StyleProp<ViewStyle>;
}

/** To be awaited before a scanner is shown. Asks the author unless the camera is allowed already. */
export async function requestQrScanning(): Promise<boolean> {
  const { granted } = await Camera.requestCameraPermissionsAsync();
  if (granted) await prepareQrDecoder();
  return granted;
}

/** The camera's live picture. Not `launchScanner`, which needs Google's services. */
export function QrScanner({ onCode, style }: QrScannerProps) {
  const hasReported = useRef(false); // the camera reports a code in every frame
  return (
    <View testID="qr-scanner" style={style}>
      <CameraView
        facing="back"
        barcodeScannerSettings={{ barcodeTypes: ["qr"] }}
        style={StyleSheet.absoluteFill}
        onBarcodeScanned={({ data }) => {
          if (hasReported.current) return;
          hasReported.current = true;
          onCode(data);
        }}
      />
    </View>
  );
}
