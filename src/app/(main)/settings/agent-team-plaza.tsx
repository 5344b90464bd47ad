export { AgentTeamPlazaScreen as default } from "@/ui/community/plaza/screen";
