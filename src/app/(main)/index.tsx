export { WorkspaceScreen as default } from "@/ui/shell/workspace-screen";
