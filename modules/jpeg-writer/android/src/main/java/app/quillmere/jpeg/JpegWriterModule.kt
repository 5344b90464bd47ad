package app.quillmere.jpeg

import android.graphics.Bitmap
import android.graphics.Canvas
import android.graphics.Color
import android.graphics.Matrix
import android.net.Uri
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import expo.modules.kotlin.sharedobjects.SharedRef
import java.io.File

/**
 * Implements `JpegWriter` of src/platform/phone/pickers.ts. expo-image-manipulator cannot draw a
 * background on Android, so in its own JPEGs whatever was transparent is black.
 */
class JpegWriterModule : Module() {
  override fun definition() = ModuleDefinition {
    Name("QuillmereJpegWriter")

    AsyncFunction("saveOnWhite") { image: SharedRef<Bitmap>, qualityPercent: Int ->
      saveOnWhite(image.ref, qualityPercent)
    }
  }

  private fun saveOnWhite(picture: Bitmap, qualityPercent: Int): String {
    val opaque = Bitmap.createBitmap(picture.width, picture.height, Bitmap.Config.ARGB_8888)
    try {
      opaque.eraseColor(Color.WHITE)
      Canvas(opaque).drawBitmap(picture, Matrix(), null)
      val file = File.createTempFile("attachment", ".jpg", appContext.cacheDirectory)
      val isWritten =
        file.outputStream().use { opaque.compress(Bitmap.CompressFormat.JPEG, qualityPercent, it) }
      if (!isWritten) {
        file.delete()
        error("The JPEG could not be written.")
      }
      return Uri.fromFile(file).toString()
    } finally {
      opaque.recycle()
    }
  }
}
