package app.quillmere.files

import android.net.Uri
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import java.io.File
import java.io.FileInputStream

/**
 * Implements `FileFlusher` of src/platform/phone/files.ts. What expo-file-system writes stays in the
 * system's memory for up to a minute, and a power cut leaves zero bytes or nothing in its place.
 *
 * A file that was renamed takes its rename along, and every earlier one: ext4 then commits its
 * journal, and f2fs writes a checkpoint. A renamed folder would need a sync of its own.
 */
class FileFlusherModule : Module() {
  override fun definition() = ModuleDefinition {
    Name("QuillmereFileFlusher")

    AsyncFunction("flush") { uris: List<String> ->
      val files = uris.map { File(requireNotNull(Uri.parse(it).path)) }.flatMap(::filesIn)
      // Side by side, since the file system then writes its journal once for several files.
      files.parallelStream().forEach { file -> FileInputStream(file).use { it.fd.sync() } }
    }
  }

  private fun filesIn(place: File): List<File> =
    if (place.isDirectory) place.walkTopDown().filter { it.isFile }.toList() else listOf(place)
}
