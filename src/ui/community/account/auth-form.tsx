import { useState } from "react";
import { Text, View } from "react-native";
import {
  MarketplaceLoginInputSchema,
  MarketplaceRegisterInputSchema,
} from "@/domain/community/account";
import { safeParse } from "@/domain/core/schema";
import { useAppStore } from "@/ui/app-store";
import { TextField } from "@/ui/community/field";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { MarketplaceEmailCodeFields } from "./email-code-fields";
import { useMarketplaceAuthStyles } from "./styles";

interface AuthFormProps {
  readonly description?: string | undefined;
  /** Called for every change of a field. */
  readonly onInput: () => void;
}

const WORDS = {
  login: { title: "欢迎回来", submit: "登录", question: "还没有账号？", other: "去注册" },
  register: { title: "创建账号", submit: "注册并登录", question: "已有账号？", other: "去登录" },
} as const;

const EMPTY_TEXTS = { username: "", password: "", displayName: "", email: "", emailCode: "" };

export function MarketplaceAuthForm({
  description = "发现、下载和分享写作技能。",
  onInput,
}: AuthFormProps) {
  const styles = useMarketplaceAuthStyles();
  const { showError, showSuccess } = useAppToast();
  const pending = useAppStore((app) => app.marketplacePending);
  const actions = useAppStore((app) => app.marketplaceActions);
  const [isRegistering, setRegistering] = useState(false);
  const [texts, setTexts] = useState(EMPTY_TEXTS);
  const words = isRegistering ? WORDS.register : WORDS.login;

  const change = (name: keyof typeof texts) => (text: string) => {
    setTexts((before) => ({ ...before, [name]: text }));
    onInput();
  };
  const finish = (message: string) => {
    setTexts((before) => ({ ...before, password: "", emailCode: "" }));
    showSuccess(message);
  };
  const login = async () => {
    const { username, password } = texts;
    const input = safeParse(MarketplaceLoginInputSchema, { username, password });
    if (!input.success) return showError("请填写用户名和密码。");
    if (await actions.login(input.output)) finish("已登录技能广场。");
  };
  const register = async () => {
    const input = safeParse(MarketplaceRegisterInputSchema, texts);
    if (!input.success) {
      return showError("请填写至少 3 个字符的用户名、至少 8 个字符的密码、有效邮箱和 6 位验证码。");
    }
    if (await actions.register(input.output)) finish("注册成功，已登录。");
  };

  return (
    <View style={styles.form}>
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          {words.title}
        </Text>
        <Text style={styles.subtitle}>{description}</Text>
      </View>
      <TextField
        label="用户名"
        autoCapitalize="none"
        autoCorrect={false}
        autoComplete="username"
        maxLength={120}
        editable={!pending}
        value={texts.username}
        onChangeText={change("username")}
      />
      <TextField
        label="密码"
        hint={isRegistering ? "至少 8 个字符" : undefined}
        secureTextEntry
        autoCapitalize="none"
        autoCorrect={false}
        autoComplete={isRegistering ? "new-password" : "current-password"}
        maxLength={128}
        editable={!pending}
        value={texts.password}
        onChangeText={change("password")}
      />
      {isRegistering && (
        <>
          <TextField
            label="显示名（可选）"
            aria-label="显示名"
            maxLength={120}
            editable={!pending}
            value={texts.displayName}
            onChangeText={change("displayName")}
          />
          <MarketplaceEmailCodeFields
            purpose="register"
            email={texts.email}
            code={texts.emailCode}
            onEmail={change("email")}
            onCode={change("emailCode")}
          />
        </>
      )}
      <AppButton
        label={words.submit}
        loading={pending}
        style={styles.submit}
        onPress={() => void (isRegistering ? register() : login())}
      />
      <View style={styles.footer}>
        <View style={styles.switchRow}>
          <Text style={styles.subtitle}>{words.question}</Text>
          <AppButton
            label={words.other}
            tone="ghost"
            disabled={pending}
            style={styles.switchButton}
            onPress={() => setRegistering(!isRegistering)}
          />
        </View>
        <Text style={styles.note}>手机与电脑端共用同一账号</Text>
      </View>
    </View>
  );
}
