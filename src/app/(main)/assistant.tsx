export { WorkspaceRedirect as default } from "@/ui/shell/workspace-redirect";
