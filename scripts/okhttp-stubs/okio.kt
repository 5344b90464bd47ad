package okio

interface BufferedSink
