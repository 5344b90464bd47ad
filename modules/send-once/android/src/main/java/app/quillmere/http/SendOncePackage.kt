package app.quillmere.http

import android.app.Application
import android.content.Context
import com.facebook.react.modules.network.OkHttpClientProvider
import expo.modules.core.interfaces.ApplicationLifecycleListener
import expo.modules.core.interfaces.Package
import okhttp3.ConnectionPool
import okhttp3.OkHttpClient

/** Runs with the application: `expo/fetch` makes its client as soon as its module is created. */
class SendOncePackage : Package {
  override fun createApplicationLifecycleListeners(context: Context): List<ApplicationLifecycleListener> =
    listOf(
      object : ApplicationLifecycleListener {
        override fun onCreate(application: Application) {
          OkHttpClientProvider.setOkHttpClientFactory { createClient() }
        }
      },
    )
}

/** React Native's own client without the HTTP cache, which every request of ours bypasses. */
private fun createClient(): OkHttpClient {
  val pool = ConnectionPool()
  return OkHttpClientProvider.createClientBuilder()
    .connectionPool(pool)
    .addInterceptor(SendOnceInterceptor(pool))
    .build()
}
