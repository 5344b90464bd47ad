import { useState } from "react";
import { Keyboard, View } from "react-native";
import { QrScanner, requestQrScanning } from "@/ui/kit/camera/qr-scanner";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useScrollToEnd } from "@/ui/sync/scroll";
import { useSyncStyles } from "@/ui/sync/styles";

/** A button that opens the camera, which closes again on the first code that it sees. */
export function JoinCodeScanner({ onCode }: { readonly onCode: (text: string) => void }) {
  const styles = useSyncStyles();
  const toast = useAppToast();
  const scrollToEnd = useScrollToEnd();
  const [isOpen, setIsOpen] = useState(false);
  const open = async () => {
    Keyboard.dismiss();
    const isAllowed = await requestQrScanning().catch(() => false); // as good as refused
    if (isAllowed) setIsOpen(true);
    else toast.showError("未开启相机权限，可以继续手动配置。");
  };
  return (
    <>
      <AppButton label="扫描电脑上的接入码" tone="secondary" onPress={() => void open()} />
      {isOpen && (
        <View style={styles.actions} onLayout={scrollToEnd}>
          <QrScanner
            style={styles.camera}
            onCode={(text) => {
              setIsOpen(false);
              onCode(text);
            }}
          />
          <AppButton label="关闭扫码" tone="ghost" onPress={() => setIsOpen(false)} />
        </View>
      )}
    </>
  );
}
