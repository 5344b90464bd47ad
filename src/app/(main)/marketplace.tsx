export { MarketplaceScreen as default } from "@/ui/community/marketplace/screen";
