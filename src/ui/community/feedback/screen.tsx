/*
 * Puts the feedback form and the history under one segmented control, within a community screen
 * that gets a sign-in page for its signed-out state. The form stays mounted behind the history.
 * The history is mounted anew each time it is chosen, so it reads its first page again, also when
 * a finished submission switches to it.
 */
import { useRef, useState } from "react";
import { type ScrollView, View } from "react-native";
import { SignInPage } from "@/ui/community/account/signed-out";
import { ScrollPage } from "@/ui/community/page";
import { CommunityScreen } from "@/ui/community/screen";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FeedbackComposer } from "./composer";
import { FeedbackHistory } from "./history";
import { useFeedbackStyles } from "./styles";

const DESCRIPTION =
  "登录后提交问题、讨论新功能，查看处理进度与开发者回复。与电脑端、技能广场共用账号。";

const VIEWS = [
  { value: "compose", label: "提交反馈" },
  { value: "history", label: "我的反馈" },
] as const;

export function FeedbackScreen() {
  return (
    <CommunityScreen title="反馈" signedOut={<SignInPage description={DESCRIPTION} />}>
      <FeedbackContent />
    </CommunityScreen>
  );
}

function FeedbackContent() {
  const styles = useFeedbackStyles();
  const [view, setView] = useState<"compose" | "history">("compose");
  const page = useRef<ScrollView>(null);
  // The pager stands below the entries, so without this a new page would be seen from its end. The
  // form and the history share this one scroll view.
  const scrollToTop = () => page.current?.scrollTo({ y: 0, animated: false });
  return (
    <ScrollPage ref={page}>
      <SegmentedControl role="group" options={VIEWS} value={view} onChange={setView} />
      {/* Only hidden, so that the draft and a running submission survive a look at the history. */}
      <View style={view === "history" && styles.hidden}>
        <FeedbackComposer onSubmitted={() => setView("history")} />
      </View>
      {view === "history" && <FeedbackHistory onPageTurned={scrollToTop} />}
    </ScrollPage>
  );
}
