/*
 * Draws an icon from the Lucide set under a name of the app's own. A name is looked up in `ICONS`,
 * and the component found there is rendered in the size and colour given. Each icon is imported
 * from its own module rather than from the package's index, so the bundle does not take in the
 * whole set. A new icon needs an import and an entry in `ICONS`; the type of the names follows by
 * itself.
 */
import type { LucideIcon } from "lucide-react-native";
import Archive from "lucide-react-native/icons/archive";
import ArrowUp from "lucide-react-native/icons/arrow-up";
import Bell from "lucide-react-native/icons/bell";
import BookOpen from "lucide-react-native/icons/book-open";
import Brain from "lucide-react-native/icons/brain";
import Check from "lucide-react-native/icons/check";
import ChevronDown from "lucide-react-native/icons/chevron-down";
import ChevronLeft from "lucide-react-native/icons/chevron-left";
import ChevronRight from "lucide-react-native/icons/chevron-right";
import ChevronUp from "lucide-react-native/icons/chevron-up";
import CircleAlert from "lucide-react-native/icons/circle-alert";
import Copy from "lucide-react-native/icons/copy";
import Cpu from "lucide-react-native/icons/cpu";
import Download from "lucide-react-native/icons/download";
import Ellipsis from "lucide-react-native/icons/ellipsis";
import Feather from "lucide-react-native/icons/feather";
import FileText from "lucide-react-native/icons/file-text";
import Folder from "lucide-react-native/icons/folder";
import Globe from "lucide-react-native/icons/globe";
import History from "lucide-react-native/icons/history";
import Image from "lucide-react-native/icons/image";
import Library from "lucide-react-native/icons/library";
import Menu from "lucide-react-native/icons/menu";
import MessageCirclePlus from "lucide-react-native/icons/message-circle-plus";
import MessageSquare from "lucide-react-native/icons/message-square";
import NotebookText from "lucide-react-native/icons/notebook-text";
import Pencil from "lucide-react-native/icons/pencil";
import Plus from "lucide-react-native/icons/plus";
import Redo from "lucide-react-native/icons/redo-2";
import RefreshCw from "lucide-react-native/icons/refresh-cw";
import Replace from "lucide-react-native/icons/replace";
import Search from "lucide-react-native/icons/search";
import Settings from "lucide-react-native/icons/settings";
import Sparkles from "lucide-react-native/icons/sparkles";
import Square from "lucide-react-native/icons/square";
import Trash from "lucide-react-native/icons/trash-2";
import Undo from "lucide-react-native/icons/undo-2";
import User from "lucide-react-native/icons/user";
import Wrench from "lucide-react-native/icons/wrench";
import X from "lucide-react-native/icons/x";

/**
 * Derived from the table, so a misspelt name, or one whose entry was removed, fails to compile
 * where it is used.
 */
export type IconName = keyof typeof ICONS;

interface AppIconProps {
  readonly name: IconName;
  /**
   * Sets width and height alike.
   */
  readonly size: number;
  /**
   * Required because the icon does not read the theme. The control around it picks the colour for
   * its own state, as `AppButton` does with a fainter one when dimmed.
   */
  readonly color: string;
}

/** A decorative icon; the enclosing control handles presses and has the label. */
export function AppIcon({ name, size, color }: AppIconProps) {
  // The capital letter matters: JSX would take a lowercase name for a built-in element. The
  // annotation turns the union of the table's entries into one component type.
  const Icon: LucideIcon = ICONS[name];
  // Lucide icons are outlines. The square for "stop" is filled with its own stroke colour to
  // become a solid block; the others stay unfilled.
  const fill = name === "stop" ? color : "none";
  // `NO_SHRINK` and `ICONS` are declared further down, which works because they are read on
  // rendering, after the module has been evaluated.
  return <Icon aria-hidden size={size} color={color} fill={fill} style={NO_SHRINK} />;
}

/** In a browser, a long text beside the icon would shrink it. */
const NO_SHRINK = { flexShrink: 0 } as const;

/**
 * Many names tell the purpose rather than the shape: "model" draws a processor, "thinking" a brain
 * and "execution" a wrench. Another picture for a purpose is thus a change to one entry here, with
 * the controls that use the name left alone. A name used in a control has to be a key of this
 * table.
 */
export const ICONS = {
  "chevron-left": ChevronLeft,
  "chevron-right": ChevronRight,
  "chevron-down": ChevronDown,
  "chevron-up": ChevronUp,
  menu: Menu,
  more: Ellipsis,
  close: X,
  plus: Plus,
  edit: Pencil,
  trash: Trash,
  copy: Copy,
  download: Download,
  search: Search,
  replace: Replace,
  undo: Undo,
  redo: Redo,
  "arrow-up": ArrowUp,
  stop: Square,
  sync: RefreshCw,
  "new-conversation": MessageCirclePlus,
  settings: Settings,
  book: BookOpen,
  file: FileText,
  folder: Folder,
  library: Library,
  archive: Archive,
  ledger: NotebookText,
  user: User,
  message: MessageSquare,
  model: Cpu,
  globe: Globe,
  image: Image,
  bell: Bell,
  history: History,
  thinking: Brain,
  execution: Wrench,
  sparkles: Sparkles,
  logo: Feather,
  check: Check,
  alert: CircleAlert,
} as const;
