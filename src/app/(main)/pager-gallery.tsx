export { PagerGallery as default } from "@/ui/workspace/pager-gallery";
