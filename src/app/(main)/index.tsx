export { WorkspaceScreen as default } from "@/ui/workspace/workspace-screen";
