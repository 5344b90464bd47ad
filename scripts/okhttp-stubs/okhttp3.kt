// What modules/ uses of OkHttp 4, for check-kotlin.ts: the library itself comes only through Gradle.
package okhttp3

import okio.BufferedSink

class ConnectionPool {
  fun evictAll() {}
}

interface Interceptor {
  fun intercept(chain: Chain): Response

  interface Chain {
    fun request(): Request
    fun proceed(request: Request): Response
  }
}

class MediaType

class OkHttpClient {
  class Builder {
    fun addInterceptor(interceptor: Interceptor): Builder = this
    fun connectionPool(pool: ConnectionPool): Builder = this
    fun build(): OkHttpClient = TODO()
  }
}

class Request(val method: String, val body: RequestBody?) {
  fun header(name: String): String? = null
  fun newBuilder(): Builder = TODO()

  class Builder {
    fun method(method: String, body: RequestBody?): Builder = this
    fun removeHeader(name: String): Builder = this
    fun build(): Request = TODO()
  }
}

abstract class RequestBody {
  abstract fun contentType(): MediaType?
  open fun contentLength(): Long = -1L
  open fun isOneShot(): Boolean = false
  abstract fun writeTo(sink: BufferedSink)
}

class Response
