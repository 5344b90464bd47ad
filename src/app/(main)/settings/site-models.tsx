/*
 * Route that shows the managed models screen for the `site` source.
 */
import { ManagedModelsScreen } from "@/ui/models/managed/screen";

export default function SiteModelsRoute() {
  return <ManagedModelsScreen source="site" />;
}
