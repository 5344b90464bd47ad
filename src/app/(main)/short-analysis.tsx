export { ShortAnalysisScreen as default } from "@/ui/analysis/screen";
