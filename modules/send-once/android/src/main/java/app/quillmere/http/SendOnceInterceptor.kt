package app.quillmere.http

import okhttp3.ConnectionPool
import okhttp3.Interceptor
import okhttp3.MediaType
import okhttp3.RequestBody
import okhttp3.Response
import okio.BufferedSink

/** Set by `src/platform/phone/fetch.ts`, and never on a GET, which can have no body. */
private const val SEND_ONCE_HEADER = "X-Quillmere-Send-Once"

/**
 * OkHttp sends any request again when a reused connection breaks before the answer, and after a
 * 408, unless its body is one-shot. This gives such a body to the requests that ask for it.
 */
internal class SendOnceInterceptor(private val pool: ConnectionPool) : Interceptor {
  override fun intercept(chain: Interceptor.Chain): Response {
    val request = chain.request()
    if (request.header(SEND_ONCE_HEADER) == null) return chain.proceed(request)
    // An idle connection may have died unnoticed, and there is no second try. Busy ones stay open.
    pool.evictAll()
    return chain.proceed(
      request.newBuilder()
        .removeHeader(SEND_ONCE_HEADER)
        .method(request.method, OneShotBody(request.body))
        .build(),
    )
  }
}

private class OneShotBody(private val body: RequestBody?) : RequestBody() {
  override fun isOneShot(): Boolean = true

  override fun contentType(): MediaType? = body?.contentType()

  override fun contentLength(): Long = body?.contentLength() ?: 0L

  override fun writeTo(sink: BufferedSink) {
    body?.writeTo(sink)
  }
}
