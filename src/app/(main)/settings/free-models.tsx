/*
 * Route that shows the managed models screen for the `free` source.
 */
import { ManagedModelsScreen } from "@/ui/models/managed/screen";

export default function FreeModelsRoute() {
  return <ManagedModelsScreen source="free" />;
}
