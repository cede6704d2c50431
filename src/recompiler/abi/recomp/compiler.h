/* What the code asks of the C compiler. */

/* RECOMP_EXPORT marks data that a module library exports. RECOMP_HIDDEN marks data that only the
 * generated files share, so that reading it takes a single instruction. */
#ifdef _WIN32
#define RECOMP_EXPORT __declspec(dllexport)
#define RECOMP_HIDDEN
#else
#define RECOMP_EXPORT __attribute__((visibility("default")))
#define RECOMP_HIDDEN __attribute__((visibility("hidden")))
#endif

/* GCC takes a plain expectation for nine times in ten. After a few dozen it believes that the rest of a
 * function hardly ever runs, and gives registers to the slow paths. */
#if !defined(__clang__) && __GNUC__ >= 9
#define RECOMP_EXPECT(x, truth) __builtin_expect_with_probability(!!(x), truth, 0.99)
#else
#define RECOMP_EXPECT(x, truth) __builtin_expect(!!(x), truth)
#endif
#define LIKELY(x) RECOMP_EXPECT(x, 1)
#define UNLIKELY(x) RECOMP_EXPECT(x, 0)

/* Compilers stop inlining in large functions, and a call per access costs as much as the access. */
#define ALWAYS_INLINE inline __attribute__((always_inline))
#define NEVER_INLINE __attribute__((noinline, unused))

/* Generated functions are long and full of rare branches. On them these passes of GCC take much time and
 * gain nothing; the vectorizer even loses, by packing flags and registers into vectors. Older versions forget
 * their command line's options at this pragma. */
#if defined(__GNUC__) && !defined(__clang__) && __GNUC__ >= 12
#pragma GCC optimize("no-tree-vectorize", "no-tree-loop-optimize", "no-schedule-insns2")
#pragma GCC optimize("no-tree-vrp", "no-tree-pre", "no-code-hoisting", "no-gcse")
#endif
