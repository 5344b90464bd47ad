export { FeedbackScreen as default } from "@/ui/community/feedback/screen";
