export { AgentTeamScreen as default } from "@/ui/teams/settings/screen";
