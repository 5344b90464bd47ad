import { useEffect, useState } from "react";
import { Text, View } from "react-native";
import { type MarketplaceEmailCodeInput, MarketplaceEmailSchema } from "@/domain/community/account";
import { safeParse } from "@/domain/core/schema";
import { useAppStore } from "@/ui/app-store";
import { TextField } from "@/ui/community/field";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { useRequestSignal } from "@/ui/community/use-request-signal";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMarketplaceAuthStyles } from "./styles";

interface EmailCodeFieldsProps {
  readonly purpose: MarketplaceEmailCodeInput["purpose"];
  readonly email: string;
  readonly code: string;
  readonly onEmail: (email: string) => void;
  readonly onCode: (code: string) => void;
}

export function MarketplaceEmailCodeFields({
  purpose,
  email,
  code,
  onEmail,
  onCode,
}: EmailCodeFieldsProps) {
  const styles = useMarketplaceStyles();
  const auth = useMarketplaceAuthStyles();
  const { showError, showSuccess } = useAppToast();
  const pending = useAppStore((app) => app.marketplacePending);
  const sendEmailCode = useAppStore((app) => app.marketplaceActions.sendEmailCode);
  const nextSignal = useRequestSignal();
  const countdown = useResendCountdown();
  const wait = countdown.secondsFor(email.trim().toLowerCase());

  const send = async () => {
    const address = safeParse(MarketplaceEmailSchema, email);
    if (!address.success) return showError("请先填写有效邮箱。");
    const signal = nextSignal();
    const result = await sendEmailCode({ email: address.output, purpose });
    if (result === null || signal.aborted) return;
    countdown.start(address.output, result.retryAfter);
    showSuccess("验证码已发送，请查看邮箱及垃圾邮件。");
  };

  return (
    <View style={styles.column}>
      <TextField
        label="邮箱"
        keyboardType="email-address"
        autoCapitalize="none"
        autoCorrect={false}
        autoComplete="email"
        maxLength={320}
        editable={!pending}
        value={email}
        onChangeText={(text) => {
          onEmail(text);
          onCode("");
        }}
      />
      <View style={styles.field}>
        <FieldLabel>邮箱验证码</FieldLabel>
        <View style={auth.codeRow}>
          <FormTextInput
            aria-label="邮箱验证码"
            keyboardType="number-pad"
            autoComplete="one-time-code"
            maxLength={6}
            editable={!pending}
            frameStyle={auth.codeInput}
            value={code}
            onChangeText={onCode}
          />
          <AppButton
            label={wait > 0 ? `${wait} 秒后重发` : "发送验证码"}
            tone="secondary"
            disabled={pending || wait > 0}
            style={auth.codeButton}
            onPress={() => void send()}
          />
        </View>
        <Text style={styles.small}>输入邮件中的 6 位验证码，5 分钟内有效。</Text>
      </View>
    </View>
  );
}

/** How long each address must wait for its next code. */
function useResendCountdown() {
  const [deadlines, setDeadlines] = useState<ReadonlyMap<string, number>>(new Map());
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return {
    secondsFor: (address: string) =>
      Math.max(0, Math.ceil(((deadlines.get(address) ?? 0) - now) / 1000)),
    start: (address: string, seconds: number) => {
      const sentAt = Date.now();
      setDeadlines((before) => new Map(before).set(address, sentAt + seconds * 1000));
      setNow(sentAt);
    },
  };
}
